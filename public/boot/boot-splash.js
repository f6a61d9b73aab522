// Reveals the mark of the splash when the launch continues to the program. The signed-out screen draws a mark of its
// own, and two of them would overlap. Signed in, the page behind it is fetched together with the program's first file.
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
  if (isSignedIn()) {
    document.getElementById('boot-mark')?.removeAttribute('hidden');
    const files = document.querySelector('meta[name="page-chunks"]')?.content ?? '';
    for (const href of files.split(' ').filter(Boolean)) {
      document.head.append(Object.assign(document.createElement('link'), { rel: 'modulepreload', href }));
    }
  }
}
