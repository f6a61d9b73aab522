// Reveals the mark of the splash when the launch continues to the program. The signed-out screen draws a mark of its
// own, and two of them would overlap.
// It also begins to fetch the program, all files at once. Each would only name the next ones when it runs.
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
  void Promise.resolve(window.lastScreen).then(() => {
    fetchFiles('start');
    if (isSignedIn()) fetchFiles('page');
  });
}
