// Reveals the mark of the splash when the launch continues to the program. The signed-out screen draws a mark of its
// own, and two of them would overlap.
// It also begins to fetch the program, all files at once. Each would only name the next ones when it runs. Should the
// program never come, the splash says so.
{
  const isSignedIn = () => {
    // The phone's key store holds the logins of its app, and can't be read here.
    if (window.Capacitor?.isNativePlatform?.()) return true;
    try {
      return (localStorage.getItem('ostrel:login') ?? '[]') !== '[]';
    } catch {
      return true;
    }
  };
  // What is hidden does not animate, so the drawing starts with the first frame.
  if (isSignedIn()) document.getElementById('boot-mark')?.removeAttribute('hidden');

  const fetchFiles = (stage) => {
    const files = document.querySelector(`meta[name="${stage}-files"]`)?.content ?? '';
    for (const href of files.split(' ').filter(Boolean)) {
      document.head.append(Object.assign(document.createElement('link'), { rel: 'modulepreload', href }));
    }
  };
  /** What the first screens say, unless that is English: src/i18n/locale-choice.ts asks the same. */
  const fetchTexts = () => {
    let chosen = null;
    try {
      chosen = localStorage.getItem('ostrel:locale');
    } catch {
      // The browser's languages decide.
    }
    for (const tag of chosen ? [chosen] : navigator.languages) {
      const language = tag.split('-')[0].toLowerCase();
      const [href] = document.querySelector(`meta[name="texts-${language}"]`)?.content.split(' ') ?? [];
      const link = { rel: 'preload', as: 'fetch', crossOrigin: 'anonymous', href };
      if (href) document.head.append(Object.assign(document.createElement('link'), link));
      if (href || language === 'en') return;
    }
  };
  void Promise.resolve(window.lastScreen).then(() => {
    fetchTexts();
    fetchFiles('start');
    if (isSignedIn()) fetchFiles('reading');
  });

  /** As the program itself does when a newer release has taken its files away: once in a tab. */
  const RELOADED = 'ostrel:chunk-reloaded';
  const reloadOnce = () => {
    try {
      if (!navigator.onLine || sessionStorage.getItem(RELOADED) !== null) return false;
      sessionStorage.setItem(RELOADED, '1');
      location.reload();
      return true;
    } catch {
      return false; // Nothing would end the reloads.
    }
  };
  const reload = () => {
    try {
      sessionStorage.removeItem(RELOADED);
    } catch {
      // A blocked storage holds no mark.
    }
    location.reload();
  };
  /** src/main.tsx calls it as well. In English: the other languages are part of what is missing. */
  window.showStartFailure = () => {
    const splash = document.querySelector('.first-splash');
    if (!splash || splash.querySelector('button') || reloadOnce()) return;
    document.getElementById('last-screen')?.remove();
    splash.removeAttribute('aria-label');
    splash.setAttribute('role', 'alert');
    const text = document.createElement('span');
    text.textContent = 'OSTREL could not start. Check your connection and load the page again.';
    const button = Object.assign(document.createElement('button'), { type: 'button', textContent: 'Reload' });
    button.addEventListener('click', reload);
    splash.append(text, button);
  };
  const onError = ({ target }) => {
    if (target instanceof HTMLScriptElement && target.type === 'module') window.showStartFailure();
  };
  window.addEventListener('error', onError, true);
}
