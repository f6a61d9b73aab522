// Each worker has a storage of its own, which its files use one after the other. So each begins with an empty one.
localStorage.clear();
sessionStorage.clear();
for (const { name } of await indexedDB.databases()) if (name) indexedDB.deleteDatabase(name);
