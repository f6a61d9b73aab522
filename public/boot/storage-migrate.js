// Earlier builds stored everything under another name. Each key moves once, before anything reads it.
{
  const moveKeys = (storage) => {
    const keys = Array.from({ length: storage.length }, (_, at) => storage.key(at));
    for (const key of keys) {
      if (!/^sarvik(:|-bot-recents:)/.test(key)) continue;
      const newKey = 'ostrel' + key.slice('sarvik'.length);
      try {
        // What the new name holds already is newer. The old copy goes in any case: no secret may lie here twice.
        if (storage.getItem(newKey) === null) storage.setItem(newKey, storage.getItem(key));
        storage.removeItem(key);
      } catch {
        // A full storage keeps the old key until the next start.
      }
    }
  };
  for (const name of ['localStorage', 'sessionStorage']) {
    try {
      moveKeys(window[name]);
    } catch {
      // Blocked: then there is nothing to move either.
    }
  }
}
