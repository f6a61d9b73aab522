// A theme as a small picture of the app in its colours.
import { Check, Plus } from 'lucide-react';
import type { ComponentProps, CSSProperties, ReactNode } from 'react';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import { useMediaPolicy, useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { BUILTIN_THEME_COLORS } from '#src/shell/theme/builtin-colors.ts';
import { themePaletteCssVars } from '#src/shell/theme/palette.ts';
import { themeFontFamilyCss } from '#src/shell/theme/theme-fonts.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';

export interface ThemeTileProps {
  readonly label: string;
  readonly preview: ReactNode;
  readonly active: boolean;
  readonly onClick: () => void;
  /** Small text below the name. */
  readonly note?: ReactNode;
  /** Another action for the theme. */
  readonly action?: { readonly icon: ReactNode; readonly label: string; readonly onClick: () => void };
}

const TILE = 'group grid min-w-0 content-start gap-1.5 rounded-md text-start text-sm font-medium outline-none';
const PICTURE =
  'relative aspect-5/3 overflow-hidden rounded-md outline-2 outline-offset-2 outline-transparent transition-[outline-color] group-hover:outline-line group-focus-visible:outline-ring group-aria-pressed:outline-ring';

export const ThemeTile = ({ label, preview, active, onClick, note, action }: ThemeTileProps) => (
  <div className="relative grid min-w-0">
    <button type="button" aria-pressed={active} className={TILE} onClick={onClick}>
      <span className={PICTURE}>
        {preview}
        <span className="pointer-events-none absolute inset-0 rounded-md border border-line" />
        {active && (
          <span
            aria-hidden
            className="absolute end-1.5 top-1.5 grid size-5 place-items-center rounded-full bg-primary text-primary-foreground"
          >
            <Check className="size-3.5 stroke-3" />
          </span>
        )}
      </span>
      <span className={cn('truncate group-aria-pressed:font-semibold', action && 'pe-8 touch:pe-10')}>{label}</span>
      {note && <span className="-mt-1.5 truncate text-xs font-normal text-muted-foreground">{note}</span>}
    </button>
    {action && (
      <IconButton
        label={action.label}
        className="absolute! end-0 -bottom-1 size-7 touch:size-11 [&_svg]:size-4"
        onClick={action.onClick}
      >
        {action.icon}
      </IconButton>
    )}
  </div>
);

export const NewThemeTile = ({ label, ...props }: { readonly label: string } & ComponentProps<'button'>) => (
  <button type="button" className={TILE} {...props}>
    <span className={cn(PICTURE, 'grid place-items-center bg-wash text-muted-foreground')}>
      <Plus aria-hidden className="size-5" />
      <span className="pointer-events-none absolute inset-0 rounded-md border border-dashed border-input" />
    </span>
    <span className="truncate">{label}</span>
  </button>
);

export function ThemePreview({ colors, background, font }: Pick<CustomTheme, 'colors' | 'background' | 'font'>) {
  const policy = useMediaPolicy();
  const backgroundUrl = useProxiedMediaUrl(background?.url);
  const fontFamily = themeFontFamilyCss(font, policy);
  return (
    <span
      aria-hidden
      className="absolute inset-0 bg-[hsl(var(--background))] forced-color-adjust-none"
      style={themePaletteCssVars(colors) as CSSProperties}
    >
      {backgroundUrl && (
        <PlainImage
          src={backgroundUrl}
          alt=""
          loading="lazy"
          decoding="async"
          className="absolute inset-0 size-full object-cover opacity-50"
        />
      )}
      <span className="absolute inset-y-0 start-0 w-[28%] bg-chrome" />
      <span className="absolute start-[6%] top-[18%] h-[9%] w-[16%] rounded-[1px] bg-primary" />
      <span className="absolute start-[6%] top-[36%] h-[5%] w-[13%] rounded-full bg-[hsl(var(--muted-foreground))] opacity-60" />
      <span className="absolute start-[6%] top-[48%] h-[5%] w-[16%] rounded-full bg-[hsl(var(--muted-foreground))] opacity-60" />
      {fontFamily && (
        <span
          className="absolute end-[8%] top-[34%] text-sm font-semibold text-[hsl(var(--foreground))]"
          style={{ fontFamily }}
        >
          Aa
        </span>
      )}
      <span className="absolute start-[37%] top-[19%] h-[7%] w-[32%] rounded-full bg-[hsl(var(--foreground))]" />
      <span className="absolute start-[37%] top-[35%] h-[6%] w-[48%] rounded-full bg-[hsl(var(--muted-foreground))]" />
      <span className="absolute start-[37%] top-[47%] h-[6%] w-[28%] rounded-full bg-[hsl(var(--muted-foreground))]" />
      <span className="absolute inset-x-[8%] start-[37%] bottom-[12%] h-[16%] rounded-sm bg-secondary" />
    </span>
  );
}

/** Both light and dark, because the theme follows the device. */
export const SystemThemePreview = () => (
  <>
    <ThemePreview colors={BUILTIN_THEME_COLORS.light} />
    <span className="absolute inset-0 [clip-path:polygon(62%_0,100%_0,100%_100%,38%_100%)]">
      <ThemePreview colors={BUILTIN_THEME_COLORS.dark} />
    </span>
  </>
);
