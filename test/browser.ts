// All test files of the browser share its storage, so each begins with an empty one.
localStorage.clear();
sessionStorage.clear();
