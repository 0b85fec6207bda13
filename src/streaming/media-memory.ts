/** Bytes. Less isn't worth the trouble. */
const MIN_SIZE = 262_144;
/** What is reserved is a multiple of this, so that the next answer fits in as well. */
const STEP = 524_288;
const MAX_SPARE = 2;

interface Spare {
  /** Undefined once the browser has taken it away. */
  deref(): ArrayBuffer | undefined;
}
/** Older browsers get new memory each time. */
const { WeakRef: SpareMemory } = window as { WeakRef?: new (memory: ArrayBuffer) => Spare };

/** What has been appended, and is free for other media. */
let spare: Spare[] = [];
/** Nobody else's memory is taken back. */
const lent = new WeakSet<ArrayBufferLike>();

/**
 * Takes media out of a blob. On a slow phone most of that time goes into new memory, so it uses what `returnMemory` gets back.
 * Whoever still holds old media by then finds it empty, not overwritten: the browser takes the memory away from them.
 */
export async function readMedia(blob: Blob): Promise<Uint8Array> {
  const { size } = blob;
  const reader = size < MIN_SIZE ? undefined : openReader(blob);
  if (!reader) return new Uint8Array(await blob.arrayBuffer());
  let memory = takeMemory(size);
  for (let filled = 0; filled < size; ) {
    const { value } = await reader.read(new Uint8Array(memory, filled, size - filled), { min: size - filled });
    if (!value?.length) throw new Error('The blob ends early');
    memory = value.buffer;
    filled += value.length;
  }
  lent.add(memory);
  return new Uint8Array(memory, 0, size);
}

/** Undefined where browsers can't read into memory that is there. */
function openReader(blob: Blob): ReadableStreamBYOBReader | undefined {
  try {
    return blob.stream().getReader({ mode: 'byob' });
  } catch {
    return undefined;
  }
}

function takeMemory(size: number): ArrayBuffer {
  const isLargeEnough = (memory?: ArrayBuffer) => !!memory && memory.byteLength >= size;
  const found = spare.find((entry) => isLargeEnough(entry.deref()));
  spare = spare.filter((entry) => entry !== found);
  return found?.deref() ?? new ArrayBuffer(Math.ceil(size / STEP) * STEP);
}

/** The media in it has been appended, all of it. */
export function returnMemory(memory: ArrayBufferLike): void {
  if (!lent.delete(memory) || !SpareMemory) return;
  spare = [new SpareMemory(memory as ArrayBuffer), ...spare].slice(0, MAX_SPARE);
}
