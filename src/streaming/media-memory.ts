/** In bytes. For smaller media, reusing memory isn't worth the effort. */
const MIN_SIZE = 262_144;
/** Memory is allocated in multiples of this many bytes, so that the next media is likely to fit into it. */
const STEP = 524_288;
const MAX_SPARE = 2;

interface Spare {
  /** Undefined once the browser has freed the memory. */
  deref(): ArrayBuffer | undefined;
}
const { WeakRef: SpareMemory } = window as { WeakRef?: new (memory: ArrayBuffer) => Spare };

/**
 * Whether this browser can read media into existing memory. Checked only when the first media arrives, since the check
 * takes milliseconds on slow phones.
 */
let isReusable: boolean | undefined;
/** Memory whose media has been appended, so that it can be reused. */
let spare: Spare[] = [];
/** Memory that `readMedia` has handed out. `returnMemory` ignores any other. */
const lent = new WeakSet<ArrayBufferLike>();
/**
 * Readers that are still reading. Chromium's garbage collection removes a reader that nothing else refers to, and its
 * read never ends.
 */
const activeReaders = new Set<ReadableStreamBYOBReader>();

/**
 * Reads media out of a blob. Slow phones need most of the time for allocating memory, so memory from `returnMemory` is
 * reused. Arrays that still refer to reused memory become empty.
 */
export async function readMedia(blob: Blob): Promise<Uint8Array> {
  const { size } = blob;
  if (size < MIN_SIZE || !(isReusable ??= canReuseMemory())) return new Uint8Array(await blob.arrayBuffer());
  const reader = openReader(blob);
  let memory = takeMemory(size);
  activeReaders.add(reader);
  try {
    for (let filled = 0; filled < size; ) {
      const { value } = await reader.read(new Uint8Array(memory, filled, size - filled), { min: size - filled });
      if (!value?.length) throw new Error('The blob ends early');
      memory = value.buffer;
      filled += value.length;
    }
  } finally {
    activeReaders.delete(reader);
  }
  lent.add(memory);
  return new Uint8Array(memory, 0, size);
}

const openReader = (blob: Blob) => blob.stream().getReader({ mode: 'byob' });

/**
 * Whether this browser can read a blob into existing memory. An empty blob is enough to check that. Any other might be
 * read as soon as its stream is opened.
 */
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
  // Memory that is more than twice as large as needed is left for larger media.
  const isFitting = (length = 0) => length >= size && length <= 2 * reserved;
  const found = spare.find((entry) => isFitting(entry.deref()?.byteLength));
  spare = spare.filter((entry) => entry !== found);
  return found?.deref() ?? new ArrayBuffer(reserved);
}

/** Call once all media in this memory has been appended. The memory will be reused. */
export function returnMemory(memory: ArrayBufferLike): void {
  if (lent.delete(memory)) spare = [new SpareMemory!(memory as ArrayBuffer), ...spare].slice(0, MAX_SPARE);
}
