// Shows the logo of the splash if the launch continues to the app. The signed-out screen has its own logo, and the two
// would overlap.
// Also starts to download all files of the app together, because otherwise each file would only request the next ones
// when it runs. If the app fails to load, the splash shows an error.
{
  const isSignedIn = () => {
    // The phone's key store holds the logins of the app, and can't be read here.
    if (window.Capacitor?.isNativePlatform?.()) return true;
    try {
      return (localStorage.getItem('ostrel:login') ?? '[]') !== '[]';
    } catch {
      return true;
    }
  };
  // Hidden elements don't animate, so the animation starts with the first frame.
  if (isSignedIn()) document.getElementById('boot-mark')?.removeAttribute('hidden');

  const fetchFiles = (stage) => {
    const files = document.querySelector(`meta[name="${stage}-files"]`)?.content ?? '';
    for (const href of files.split(' ').filter(Boolean)) {
      document.head.append(Object.assign(document.createElement('link'), { rel: 'modulepreload', href }));
    }
  };
  /**
   * The texts of the first screens, unless the language is English. Chooses the language like
   * src/i18n/locale-choice.ts.
   */
  const fetchTexts = () => {
    let chosen = null;
    try {
      chosen = localStorage.getItem('ostrel:locale');
    } catch {
      // The browser's languages are used.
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

  /** Like the app itself when a newer release has removed its files: reloads once per tab. */
  const RELOADED = 'ostrel:chunk-reloaded';
  const reloadOnce = () => {
    try {
      if (!navigator.onLine || sessionStorage.getItem(RELOADED) !== null) return false;
      sessionStorage.setItem(RELOADED, '1');
      location.reload();
      return true;
    } catch {
      return false; // Without storage, nothing would stop further reloads.
    }
  };
  const reload = () => {
    try {
      sessionStorage.removeItem(RELOADED);
    } catch {
      // If storage is blocked, there is no mark to remove.
    }
    location.reload();
  };
  /**
   * Also called by src/main.tsx. Always in English, because the texts of other languages are among the missing files.
   */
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
