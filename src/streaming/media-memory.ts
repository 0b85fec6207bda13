/** Bytes. Less isn't worth the trouble. */
const MIN_SIZE = 262_144;
/** What is reserved is a multiple of this, so that the next answer fits in as well. */
const STEP = 524_288;
const MAX_SPARE = 2;

interface Spare {
  /** Undefined once the browser has taken it away. */
  deref(): ArrayBuffer | undefined;
}
const { WeakRef: SpareMemory } = window as { WeakRef?: new (memory: ArrayBuffer) => Spare };

/** Unknown until the first media comes: to ask takes slow phones milliseconds. */
let isReusable: boolean | undefined;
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
  if (size < MIN_SIZE || !(isReusable ??= canReuseMemory())) return new Uint8Array(await blob.arrayBuffer());
  const reader = openReader(blob);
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

const openReader = (blob: Blob) => blob.stream().getReader({ mode: 'byob' });

/** Other browsers read into new memory only. An empty blob tells: some read a whole one as soon as they are asked for its stream. */
function canReuseMemory(): boolean {
  try {
    openReader(new Blob());
    return !!SpareMemory;
  } catch {
    return false;
  }
}

function takeMemory(size: number): ArrayBuffer {
  const reserved = Math.ceil(size / STEP) * STEP;
  // Little media in much memory would keep that from the next picture.
  const isFitting = (length = 0) => length >= size && length <= 2 * reserved;
  const found = spare.find((entry) => isFitting(entry.deref()?.byteLength));
  spare = spare.filter((entry) => entry !== found);
  return found?.deref() ?? new ArrayBuffer(reserved);
}

/** The media in it has been appended, all of it. */
export function returnMemory(memory: ArrayBufferLike): void {
  if (lent.delete(memory)) spare = [new SpareMemory!(memory as ArrayBuffer), ...spare].slice(0, MAX_SPARE);
}
