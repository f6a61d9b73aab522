// Applies the user's theme before the first frame. Does the same as src/shell/theme/ when the app runs: change both
// together.
{
  // Each colour is "hue saturation% lightness%" without hsl(), the form that areColors demands and
  // parse splits. All saturations here are 0, so both themes take the grey branch at the end of
  // derive.
  const BUILT_IN = {
    light: { background: '0 0% 98%', text: '0 0% 8%', primary: '0 0% 12%' },
    dark: { background: '0 0% 4%', text: '0 0% 94%', primary: '0 0% 90%' },
  };

  const read = (key) => {
    try {
      return localStorage.getItem(key);
    } catch {
      return null; // Storage is blocked, so all settings have their defaults.
    }
  };
  // Without matchMedia the call gives undefined, and the comparison turns that into false.
  const prefers = (query) => window.matchMedia?.(query).matches === true;

  const readConfig = () => {
    const account = read('ostrel:active-pubkey');
    const shared = 'ostrel:app-config';
    let text = account && read(`${shared}:${account}`);
    if (!text) {
      // The settings of the signed-out device belong to the first account that adopted them.
      const owner = read(`${shared}:claimed-by`);
      // The shared settings apply if nobody is signed in, nobody has claimed them, or this account
      // did. With the claim on account A, account B without settings of its own starts with the
      // defaults.
      if (!account || !owner || owner === account) text = read(shared);
    }
    try {
      // A missing entry is null, which parses to null and becomes {}. An empty text throws and
      // also ends as {}.
      return JSON.parse(text) ?? {};
    } catch {
      return {};
    }
  };

  /** Themes can come from other users, and their colours are written into a style sheet. */
  const areColors = (colors) =>
    ['background', 'text', 'primary'].every((name) =>
      /^\d+(\.\d+)?\s+\d+(\.\d+)?%\s+\d+(\.\d+)?%$/.test(colors?.[name]),
    );
  const parse = (color) => {
    const [h, s, l] = color.replaceAll('%', '').split(/\s+/).map(Number);
    return { h, s, l };
  };
  // Rounds to one decimal, so 2.745 becomes 2.7. The result can go through parse again.
  const format = (h, s, l) => {
    const short = (value) => Math.round(value * 10) / 10;
    return `${short(h)} ${short(s)}% ${short(l)}%`;
  };
  const rgbOf = (color) => {
    const { h, s, l } = parse(color);
    const lightness = l / 100;
    const reach = (s / 100) * Math.min(lightness, 1 - lightness);
    // The offsets 0, 8 and 4 give red, green and blue. For "120 100% 50%" reach is 0.5 and k is 4,
    // 0 and 8, which results in 0, 255, 0.
    return [0, 8, 4].map((n) => {
      const k = (n + h / 30) % 12;
      return Math.round(255 * (lightness - reach * Math.max(-1, Math.min(k - 3, 9 - k, 1))));
    });
  };
  const hslOf = (rgb) => {
    const [r, g, b] = rgb.map((channel) => channel / 255);
    const max = Math.max(r, g, b);
    const min = Math.min(r, g, b);
    const spread = max - min;
    const l = (max + min) / 2;
    // Greys have no hue, and the divisions below would divide by zero.
    if (spread === 0) return format(0, 0, l * 100);
    const s = l > 0.5 ? spread / (2 - max - min) : spread / (max + min);
    // This is the hue if blue is the largest channel; the next lines replace it for red or green.
    let h = (r - g) / spread + 4;
    // Adding 6 keeps the hue from being negative: 255, 0, 128 gives -0.5 + 6, about 330 degrees.
    if (max === r) h = (g - b) / spread + (g < b ? 6 : 0);
    else if (max === g) h = (b - r) / spread + 2;
    return format(h * 60, s * 100, l * 100);
  };
  const luminance = (color) => {
    const [r, g, b] = rgbOf(color).map((channel) => {
      const share = channel / 255;
      return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * r + 0.7152 * g + 0.0722 * b;
  };
  // Uses luminance because equal lightness can look very different: at "100% 50%", blue (hue 240)
  // has 0.07 and is dark, yellow (hue 60) has 0.93 and isn't.
  const isDark = (color) => luminance(color) < 0.2;
  const shift = (color, amount) => {
    const { h, s, l } = parse(color);
    return format(h, s, Math.min(Math.max(l + amount, 0), 100));
  };
  // Mixes in RGB, where alpha is the share of the top colour. Black at 0.3 over "0 0% 4%" turns
  // channel 10 into 7, so "0 0% 2.7%".
  const overlay = (base, top, alpha) => {
    const over = rgbOf(top);
    return hslOf(rgbOf(base).map((channel, at) => Math.round(channel * (1 - alpha) + over[at] * alpha)));
  };
  const neutral = (color) => format(0, 0, parse(color).l);

  const derive = ({ background, text, primary }) => {
    const dark = isDark(background);
    const [B, F, P] = [background, text, primary].map(parse);
    const card = dark ? shift(background, 2) : background;
    const secondary = shift(background, dark ? 8 : -4);
    const border = dark ? format(P.h, P.s * 0.4, 30) : format(P.h, P.s * 0.5, 82);
    // The limits keep the text tinted and readable in extreme themes. Text with lightness 94 on a
    // dark background gets 64, and 8 on a light one gets 43.
    const mutedText = dark
      ? format(F.h, Math.max(F.s * 0.7, 12), Math.max(F.l - 30, 40))
      : format(F.h, Math.max(F.s * 0.7, 18), Math.min(F.l + 35, 55));
    // Adds saturation even to a grey: "0 0% 98%" lowered by 6 is "0 8% 92%". The grey branch below
    // removes it with neutral.
    const below = (amount) => format(B.h, Math.min(B.s + 8, 100), Math.max(B.l - amount, 0));
    const colors = {
      background,
      foreground: text,
      card,
      'card-foreground': text,
      popover: card,
      'popover-foreground': text,
      primary,
      'primary-foreground': luminance(primary) > 0.18 ? '0 0% 1%' : '0 0% 100%',
      secondary,
      'secondary-foreground': text,
      muted: secondary,
      'muted-foreground': mutedText,
      accent: secondary,
      'accent-foreground': text,
      accent2: dark ? '180 90% 55%' : '190 85% 40%',
      destructive: dark ? '0 72% 51%' : '0 84.2% 60.2%',
      'destructive-foreground': dark ? '0 0% 95%' : '210 40% 98%',
      success: dark ? '142 60% 35%' : '142 72% 29%',
      'success-foreground': '138 60% 94%',
      warning: dark ? '43 96% 56%' : '32 95% 36%',
      'warning-foreground': dark ? '26 83% 14%' : '48 100% 96%',
      border,
      input: border,
      ring: primary,
      chrome: dark ? overlay(background, '0 0% 0%', 0.3) : below(6),
      'chrome-deep': dark ? overlay(background, '0 0% 0%', 0.4) : below(9),
      'chrome-divider': dark ? overlay(background, '0 0% 100%', 0.1) : below(13),
    };
    // Hue doesn't count, since it has no effect at saturation 0. One tinted colour is enough to
    // keep the coloured signals.
    if (B.s !== 0 || F.s !== 0 || P.s !== 0) return colors;
    // In a theme that only has greys, all other colours are grey too.
    const onSignal = dark ? '0 0% 5%' : '0 0% 98%';
    // The spread must come first, so that the greys replace its entries.
    return {
      ...colors,
      'muted-foreground': neutral(mutedText),
      accent2: primary,
      destructive: dark ? '0 0% 78%' : '0 0% 25%',
      'destructive-foreground': onSignal,
      success: dark ? '0 0% 70%' : '0 0% 30%',
      'success-foreground': onSignal,
      warning: dark ? '0 0% 82%' : '0 0% 22%',
      'warning-foreground': onSignal,
      chrome: neutral(colors.chrome),
      'chrome-deep': neutral(colors['chrome-deep']),
      'chrome-divider': neutral(colors['chrome-divider']),
    };
  };

  const paint = (config) => {
    let theme = config.theme ?? 'dark';
    if (theme === 'system') theme = prefers('(prefers-color-scheme: dark)') ? 'dark' : 'light';
    const own = theme === 'custom' ? config.customTheme?.colors : undefined;
    // A custom theme with missing or malformed colours gets the dark ones, and so does an unknown
    // theme name.
    const colors = areColors(own) ? own : (BUILT_IN[theme] ?? BUILT_IN.dark);

    // In the same format as the app, because any change of this text restyles the whole page.
    const rules = Object.entries(derive(colors)).map(([name, color]) => `  --${name}: ${color};`);
    // Reusing the element by its id avoids a second style sheet with competing variables.
    const style = document.getElementById('theme-vars') ?? document.createElement('style');
    style.id = 'theme-vars';
    style.textContent = `:root {\n${rules.join('\n')}\n}`;
    if (!style.isConnected) document.head.append(style);

    const root = document.documentElement;
    // A custom theme counts as dark by its actual background, including the dark fallback.
    root.classList.toggle('dark', theme === 'dark' || (theme === 'custom' && isDark(colors.background)));
    root.classList.toggle('custom', theme === 'custom');
    const ground = `rgb(${rgbOf(colors.background).join(',')})`;
    root.style.backgroundColor = ground;
    const browserColor = document.querySelector('meta[name="theme-color"]');
    browserColor?.setAttribute('content', ground);
    // So that the first one applies to both light and dark systems.
    browserColor?.removeAttribute('media');
  };

  const scaleText = () => {
    const percent = Number(read('ostrel:font-scale'));
    // A missing entry converts to 0 and an unreadable one to NaN, so both leave the style sheet's
    // own scale. A stored "120" becomes 1.2.
    if (percent) document.documentElement.style.setProperty('--font-scale', String(percent / 100));
  };

  const calmDown = () => {
    const system = prefers('(prefers-reduced-motion: reduce)');
    const all = system || read('ostrel:reduce-effects') === '1';
    // A part follows the general setting unless its own entry is "0".
    const isReduced = (part) => all && read(`ostrel:${part}`) !== '0';
    const root = document.documentElement;
    // The system's wish for less motion can't be overridden here: with "0" stored for both parts,
    // blur stays but motion is still reduced.
    if (system || isReduced('reduce-motion')) root.setAttribute('data-reduce-motion', '');
    if (isReduced('reduce-blur')) root.setAttribute('data-reduce-blur', '');
    if (isReduced('hide-flair')) root.setAttribute('data-hide-flair', '');
  };

  paint(readConfig());
  scaleText();
  calmDown();
}
