import { vi } from 'vitest';

// Test files run in the same tab, one after the other. None may find what another has stored or scrolled.
localStorage.clear();
sessionStorage.clear();
window.top?.scrollTo(0, 0);

// By default `waitFor` waits a second. On a busy machine that can pass before anything has run.
const { waitFor } = vi;
vi.waitFor = (callback, options = 30_000) => waitFor(callback, options);
