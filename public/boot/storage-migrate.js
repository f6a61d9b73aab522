// Earlier builds used another prefix for all keys. Each key is renamed once, before anything reads it.
{
  const moveKeys = (storage) => {
    const keys = Array.from({ length: storage.length }, (_, at) => storage.key(at));
    for (const key of keys) {
      if (!/^sarvik(:|-bot-recents:)/.test(key)) continue;
      const newKey = 'ostrel' + key.slice('sarvik'.length);
      try {
        // A value under the new name is newer. The old copy is always removed, because secrets must not be stored
        // twice.
        if (storage.getItem(newKey) === null) storage.setItem(newKey, storage.getItem(key));
        storage.removeItem(key);
      } catch {
        // If storage is full, the old key stays until the next start.
      }
    }
  };
  for (const name of ['localStorage', 'sessionStorage']) {
    try {
      moveKeys(window[name]);
    } catch {
      // Storage is blocked, so there is nothing to rename.
    }
  }
}
