// The widths of chat pages' side panels, stored as custom CSS properties of the page, so that resizing doesn't render
// React.
import type { AppConfig } from '#src/core/config/app-config.ts';

export type SidePanel = 'channel' | 'thread' | 'member';

/** In pixels. */
export const PANEL_WIDTHS = {
  channel: { cssVar: '--channel-list-w', default: 216, min: 180, max: 400 },
  thread: { cssVar: '--thread-panel-w', default: 368, min: 320, max: 800 },
  member: { cssVar: '--member-list-w', default: 264, min: 200, max: 400 },
} as const;

export const PANEL_WIDTH_CONFIG_KEYS = {
  channel: 'channelListWidth',
  thread: 'threadPanelWidth',
  member: 'memberListWidth',
} as const satisfies Record<SidePanel, keyof AppConfig>;

export function clampPanelWidth(panel: SidePanel, px: number): number {
  const { min, max } = PANEL_WIDTHS[panel];
  return Math.round(Math.min(max, Math.max(min, px)));
}

/** Without a width, resets the panel to its default. */
export function setPanelWidth(panel: SidePanel, px: number | undefined): void {
  const { style } = document.documentElement;
  const { cssVar } = PANEL_WIDTHS[panel];
  if (px === undefined || !Number.isFinite(px)) style.removeProperty(cssVar);
  else style.setProperty(cssVar, `${clampPanelWidth(panel, px)}px`);
}

export function readPanelWidth(panel: SidePanel): number {
  const px = Number.parseFloat(document.documentElement.style.getPropertyValue(PANEL_WIDTHS[panel].cssVar));
  return Number.isFinite(px) ? px : PANEL_WIDTHS[panel].default;
}
