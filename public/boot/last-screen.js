// Shows the conversation as it was when the page was left, until the app renders it. The data is written by
// src/boot/last-screen.ts: change both together.
{
  const SVG = 'http://www.w3.org/2000/svg';

  const read = () => {
    try {
      const screen = JSON.parse(localStorage.getItem('ostrel:last-screen'));
      const isSignedIn = (localStorage.getItem('ostrel:login') ?? '[]') !== '[]';
      const build = document.querySelector('meta[name="build"]')?.content ?? '';
      const fits =
        isSignedIn &&
        screen?.pubkey === localStorage.getItem('ostrel:active-pubkey') &&
        screen.build === build &&
        Date.now() < screen.untilMs &&
        screen.width === innerWidth &&
        screen.paths.includes(location.pathname);
      return fits ? screen : undefined;
    } catch {
      return undefined; // Storage is blocked or the data is corrupted, so the splash stays.
    }
  };

  const scrolled = [];
  const draw = ({ tag, attributes, children, scrolledUpPx }, inSvg = false) => {
    const isSvg = inSvg || tag === 'svg';
    const element = isSvg ? document.createElementNS(SVG, tag) : document.createElement(tag);
    for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
    element.append(...children.map((child) => (typeof child === 'string' ? child : draw(child, isSvg))));
    if (scrolledUpPx !== undefined) scrolled.push([element, scrolledUpPx]);
    return element;
  };

  /** Style sheets that were loaded later in the previous page. They are in the browser's cache. */
  const loadStyles = (addresses) =>
    Promise.all(
      addresses
        .filter((address) => !document.querySelector(`link[rel="stylesheet"][href="${CSS.escape(address)}"]`))
        .map(
          (href) =>
            new Promise((resolve) => {
              const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', onload: resolve });
              link.onerror = resolve;
              link.href = href;
              document.head.append(link);
            }),
        ),
    );

  const show = ({ page }) => {
    const picture = document.createElement('div');
    picture.id = 'last-screen';
    picture.inert = true;
    picture.ariaHidden = 'true';
    picture.style.cssText = 'position:fixed;inset:0;background:hsl(var(--background))';
    picture.append(...page.map((element) => draw(element)));
    document.querySelector('.first-splash')?.after(picture);
    for (const [element, upPx] of scrolled) element.scrollTop = element.scrollHeight - element.clientHeight - upPx;
  };
  /** Pages in the background have no animation frames, hence the time-out. */
  const painted = () =>
    new Promise((resolve) => {
      requestAnimationFrame(() => setTimeout(resolve));
      setTimeout(resolve, 100);
    });

  const screen = read();
  if (screen) {
    window.lastScreen = loadStyles(screen.styles)
      .then(() => show(screen))
      .then(painted, () => {});
  }
}
