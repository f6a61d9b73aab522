// The parts of a theme that are applied as custom CSS properties of the page. The components render nothing.
import { useLayoutEffect } from 'react';
import type { AppConfig, CustomTheme, ThemeFont } from '#src/core/config/app-config.ts';
import { useMediaPolicy, useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { useDrawableSrc } from '#src/core/media/use-opened-picture.ts';
import { PANEL_WIDTH_CONFIG_KEYS, PANEL_WIDTHS, setPanelWidth, type SidePanel } from './panel-widths.ts';
import { themeFontFamily } from './theme-fonts.ts';

interface ApplierProps {
  readonly config: AppConfig;
}

const activeCustomTheme = ({ theme, customTheme }: AppConfig): CustomTheme | undefined =>
  theme === 'custom' ? customTheme : undefined;

export function ThemeBackgroundApplier({ config }: ApplierProps) {
  const background = activeCustomTheme(config)?.background;
  const url = useDrawableSrc(useProxiedMediaUrl(background?.url));
  const tile = background?.mode === 'tile';
  useLayoutEffect(() => {
    if (!url) return undefined;
    const { classList, style } = document.documentElement;
    style.setProperty('--theme-bg-image', cssUrlValue(url));
    style.setProperty('--theme-bg-size', tile ? 'auto' : 'cover');
    style.setProperty('--theme-bg-repeat', tile ? 'repeat' : 'no-repeat');
    classList.add('theme-bg');
    return () => classList.remove('theme-bg');
  }, [url, tile]);
  return null;
}

export const cssUrlValue = (url: string): string =>
  `url("${url.replaceAll(/["\\\n\r]/g, (character) => encodeURIComponent(character))}")`;

export function ThemeFontsApplier({ config }: ApplierProps) {
  const custom = activeCustomTheme(config);
  const ownFont = !custom?.source;
  useFontVariable('--theme-font', custom?.font, ownFont);
  useFontVariable('--theme-name-font', custom?.titleFont, ownFont);
  return null;
}

function useFontVariable(cssVar: string, font: ThemeFont | undefined, ownFont: boolean): void {
  const policy = useMediaPolicy();
  useLayoutEffect(() => {
    const family = themeFontFamily(font, { ownFont, policy });
    if (!family) return undefined;
    const { style } = document.documentElement;
    style.setProperty(cssVar, family);
    return () => void style.removeProperty(cssVar);
  }, [cssVar, font, ownFont, policy]);
}

export function PanelWidthApplier({ config }: ApplierProps) {
  return (Object.keys(PANEL_WIDTHS) as SidePanel[]).map((panel) => (
    <PanelWidth key={panel} panel={panel} width={config[PANEL_WIDTH_CONFIG_KEYS[panel]]} />
  ));
}

function PanelWidth({ panel, width }: { readonly panel: SidePanel; readonly width: number | undefined }) {
  useLayoutEffect(() => setPanelWidth(panel, width), [panel, width]);
  return null;
}
