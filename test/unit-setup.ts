import { vi } from 'vitest';

// Removes what the previous test file has stored, and scrolls back to the top: all test files run in the same tab, one
// after the other.
localStorage.clear();
sessionStorage.clear();
window.top?.scrollTo(0, 0);

// Makes `waitFor` wait up to 30 seconds. The default is one second, in which a busy machine may not have done anything.
const { waitFor } = vi;
vi.waitFor = (callback, options = 30_000) => waitFor(callback, options);
