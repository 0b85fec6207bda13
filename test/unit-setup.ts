// Test files that run one after the other share a tab: none may find what another has stored or scrolled.
localStorage.clear();
sessionStorage.clear();
window.top?.scrollTo(0, 0);
