// A mini-app or video in full screen hides the desktop window's own buttons, so a notice explains how to leave it.
import type { Release } from '#src/core/contracts/release.ts';
import { translate } from '#src/i18n/translate.ts';
import { getFullscreenHintElement } from '#src/shell/ui/overlays/fullscreen-hint.ts';

const EXIT = { id: 'fullscreenHint.exit', defaultMessage: 'Press Esc to exit full screen' };
const SHOWN_MS = 4_000;

export function watchFullscreen(): Release {
  if (!('popover' in HTMLElement.prototype)) return () => {};
  let timer: ReturnType<typeof setTimeout> | undefined;
  const hide = () => {
    clearTimeout(timer);
    const hint = getFullscreenHintElement();
    if (hint.matches(':popover-open')) hint.hidePopover();
  };
  const onChange = () => {
    hide();
    if (!(document.fullscreenElement instanceof HTMLIFrameElement)) return;
    const hint = getFullscreenHintElement();
    hint.textContent = translate(EXIT);
    hint.showPopover();
    timer = setTimeout(hide, SHOWN_MS);
  };
  document.addEventListener('fullscreenchange', onChange);
  return () => {
    document.removeEventListener('fullscreenchange', onChange);
    hide();
  };
}
