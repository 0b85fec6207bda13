import { type Answer, notFound } from './answers';
import type { Catalogue } from './catalogue';
import { suggestedVideos } from './overlay-samples';
import type { ReceivedRequest } from './received-request';

interface ListedVideo {
  id: string;
  title: string;
  author: string;
  length_seconds?: number;
}

/** The videos of a long playlist. There are so many that the player needs time to build a menu of them. */
export const listedVideos: ListedVideo[] = Array.from({ length: 200 }, (_, i) => ({
  ...suggestedVideos[i % suggestedVideos.length],
  id: `zvList${String(i + 1).padStart(5, '0')}`,
}));

/** The playlists that the service knows, by id. */
export const sampleLists = new Map<string, { title: string; author: string; videos: ListedVideo[] }>([
  ['PLlocalSamples', { title: 'All samples', author: 'Zuvio samples', videos: suggestedVideos }],
  [
    'PLlocalHundreds',
    { title: 'Two hundred videos, one after the other', author: 'שמיים פתוחים', videos: listedVideos },
  ],
]);

/** Returns a playlist or, with `video_ids`, the details of these videos. */
export function answerList(catalogue: Catalogue, { url }: ReceivedRequest): Answer {
  const videoIds = url.searchParams.get('video_ids');
  if (videoIds)
    return answerVideos(
      '',
      '',
      videoIds.split(',').map((id) => describeVideo(catalogue, id)),
    );
  const list = sampleLists.get(url.searchParams.get('list') ?? '');
  return list ? answerVideos(list.title, list.author, list.videos) : notFound;
}

function describeVideo(catalogue: Catalogue, id: string): ListedVideo {
  const title = catalogue.getVideo(id)?.title ?? '';
  return { id, title, author: 'Zuvio samples', length_seconds: catalogue.clip.seconds };
}

function answerVideos(title: string, author: string, videos: readonly ListedVideo[]): Answer {
  const video = videos.map(({ id, ...details }) => ({ encrypted_id: id, ...details }));
  return { status: 200, type: 'application/json', body: JSON.stringify({ title, author, video }) };
}
