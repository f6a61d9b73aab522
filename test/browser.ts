// The files of one worker share its storage and run one after the other, so each starts by clearing it.
localStorage.clear();
sessionStorage.clear();
for (const { name } of await indexedDB.databases()) if (name) indexedDB.deleteDatabase(name);
