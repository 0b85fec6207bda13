import { vi } from 'vitest';

// Test files that run one after the other share a tab: none may find what another has stored or scrolled.
localStorage.clear();
sessionStorage.clear();
window.top?.scrollTo(0, 0);

// A second, as long as it waits by itself, can pass on a busy machine before anything has run.
const { waitFor } = vi;
vi.waitFor = (callback, options = 30_000) => waitFor(callback, options);
