let hint: HTMLElement | undefined;

/**
 * A single notice that can be shown above an element in fullscreen mode. Its colours are fixed because they must be
 * readable on videos.
 */
export function getFullscreenHintElement(): HTMLElement {
  if (hint) return hint;
  hint = document.createElement('div');
  hint.setAttribute('popover', 'manual');
  hint.setAttribute('role', 'status');
  Object.assign(hint.style, {
    position: 'fixed',
    inset: '24px auto auto 50%',
    transform: 'translateX(-50%)',
    margin: '0',
    padding: '10px 18px',
    border: 'none',
    borderRadius: '999px',
    background: 'rgb(0 0 0 / 0.8)',
    color: '#fff',
    font: '500 14px/1.4 system-ui, sans-serif',
    pointerEvents: 'none',
  });
  document.body.append(hint);
  return hint;
}
