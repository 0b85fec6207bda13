import { readFileSync } from 'node:fs';
import path from 'node:path';

export interface AdaptiveFormat {
  itag: number;
  file: string;
  type: string;
  bitrate: number;
  clen: number;
  init: string;
  index: string;
  size?: string;
  fps?: number;
  quality_label?: string;
}

export interface ProgressiveFormat {
  itag: number;
  file: string;
  type: string;
  quality: string;
  size: string;
}

/** service/media/formats.json, which the tool writes that makes the clip. */
interface Clip {
  seconds: number;
  lastModified: string;
  adaptive: AdaptiveFormat[];
  progressive: ProgressiveFormat[];
  storyboard: string[];
}

export interface Video {
  title: string;
  adaptive: AdaptiveFormat[];
  progressive: ProgressiveFormat[];
}

export const sampleVideoId = 'zvSampleAll';

/** The videos that the service knows. All show the same clip and differ in the formats they offer. */
export class Catalogue {
  readonly clip: Clip;
  private readonly videos: Map<string, Video>;
  private readonly files = new Map<string, Buffer>();

  constructor(private readonly mediaDir: string) {
    this.clip = JSON.parse(readFileSync(path.join(mediaDir, 'formats.json'), 'utf8'));
    const { adaptive, progressive } = this.clip;
    const webm = adaptive.filter(({ type }) => type.includes('/webm'));
    this.videos = new Map([
      [sampleVideoId, { title: 'Clock, colours & tones', adaptive, progressive }],
      ['zvSampleVp9', { title: 'Clock in VP9 and Opus', adaptive: webm, progressive: [] }],
      ['zvSampleOne', { title: 'Clock in a single file', adaptive: [], progressive }],
    ]);
  }

  getVideo(id: string): Video | undefined {
    return this.videos.get(id);
  }

  findFormat(id: string, itag: string): AdaptiveFormat | ProgressiveFormat | undefined {
    const video = this.videos.get(id);
    return video && [...video.adaptive, ...video.progressive].find((format) => String(format.itag) === itag);
  }

  /** `name` must be a plain file name. */
  readFile(name: string): Buffer | undefined {
    let data = this.files.get(name);
    if (!data) {
      try {
        data = readFileSync(path.join(this.mediaDir, name));
      } catch {
        return undefined;
      }
      this.files.set(name, data);
    }
    return data;
  }
}
