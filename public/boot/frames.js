// A page can only make its policy narrower, and where mini-apps run is a setting. So the built policy lets every frame in,
// and this one says which, before anything can show one.
{
  const frames = document.querySelector('meta[name=frames]');
  if (frames) {
    const apps = globalThis.ENV?.SANDBOX_DOMAIN || frames.dataset.apps;
    const scheme = /\.localhost(:\d+)?$/.test(apps) ? 'http' : 'https';
    const appFrames = apps === 'none' ? '' : `${scheme}://*.${apps}`;
    const policy = document.createElement('meta');
    policy.httpEquiv = 'Content-Security-Policy';
    policy.content = `${frames.content} ${appFrames} ${globalThis.ENV?.YOUTUBE_PLAYER ?? ''}`;
    document.head.append(policy);
  }
}
