// A page can only restrict its own security policy, and the domain of mini-apps is a setting. So the built policy
// allows all frames, and this script restricts them before any is shown.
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
