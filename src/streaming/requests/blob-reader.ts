import { setGuardedTimeout } from '../../base/timing/timers';

const workerScript = `onmessage = ({ data }) => {
  const bytes = new FileReaderSync().readAsArrayBuffer(data);
  postMessage(bytes, [bytes]);
}`;
/** Milliseconds. A worker mostly needs a few. */
const WORKER_PATIENCE = 1000;

interface PendingRead {
  blob: Blob;
  resolve(bytes: ArrayBuffer | Promise<ArrayBuffer>): void;
}

/** Takes the bytes out of blobs beside the page, which has better things to do. */
export class BlobReader {
  /** Null where the page may have none, or where it failed. */
  private worker: Worker | null | undefined;
  /** In the order of the answers. */
  private readonly pending: PendingRead[] = [];

  read(blob: Blob): Promise<ArrayBuffer> {
    if (this.worker === undefined) this.worker = this.startWorker();
    if (!this.worker) return blob.arrayBuffer();
    this.worker.postMessage(blob);
    return new Promise((resolve) => {
      const read: PendingRead = { blob, resolve };
      this.pending.push(read);
      setGuardedTimeout(() => this.pending.includes(read) && this.giveUp(), WORKER_PATIENCE);
    });
  }

  private startWorker(): Worker | null {
    try {
      const worker = new Worker(`data:text/javascript,${encodeURIComponent(workerScript)}`);
      worker.onmessage = ({ data }) => this.pending.shift()?.resolve(data);
      worker.onerror = (event) => {
        // WebKit lets it read no blob of the page. The page needn't hear of that.
        event.preventDefault();
        this.giveUp();
      };
      return worker;
    } catch {
      return null;
    }
  }

  private giveUp(): void {
    this.worker?.terminate();
    this.worker = null;
    for (const { blob, resolve } of this.pending.splice(0)) resolve(blob.arrayBuffer());
  }
}
