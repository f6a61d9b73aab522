import { Gem } from 'lucide-react';
import { useContext, useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SOVRA_EFFECT_EMOJI, SOVRA_THEME_PRESETS } from '#src/personal/sovra/looks.ts';
import {
  SOVRA_EFFECTS,
  SOVRA_FRAME_COLORS,
  SOVRA_NAME_GRADIENTS,
  type SovraLook,
  type SovraMembership,
} from '#src/personal/sovra/membership.ts';
import { useTheme } from '#src/shell/theme/use-theme.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { GiftSovraButton } from './gift/gift-sovra-button.tsx';
import {
  SovraAvatar,
  SovraChoiceTile,
  SovraHero,
  SovraMessagePreview,
  SovraProfileCardPreview,
  SovraStyledName,
  styleLabel,
  ThemeSwatch,
  type SovraSelf,
} from './previews.tsx';

const MESSAGES = messageDescriptorMap({
  welcome: { id: 'sovraSettings.welcome', defaultMessage: 'Welcome to Sovra!' },
  activeTitle: { id: 'sovraSettings.activeTitle', defaultMessage: "You're Sovra" },
  previewMessage: { id: 'sovraSettings.previewMessage', defaultMessage: 'This is how everyone sees you.' },
  badgeTitle: { id: 'sovraSettings.badgeTitle', defaultMessage: 'Badge' },
  showBadge: { id: 'sovraSettings.showBadge', defaultMessage: 'Show my Sovra badge' },
  showBadgeDescription: {
    id: 'sovraSettings.showBadgeDescription',
    defaultMessage: 'Hide the badge across updated OSTREL clients while keeping Sovra and your styles.',
  },
  nameStyle: { id: 'sovraSettings.nameStyle', defaultMessage: 'Name style' },
  avatarFrame: { id: 'sovraSettings.avatarFrame', defaultMessage: 'Avatar frame' },
  profileEffect: { id: 'sovraSettings.profileEffect', defaultMessage: 'Profile effect' },
  profileEffectFooter: {
    id: 'sovraSettings.profileEffectFooter',
    defaultMessage: 'Plays when someone opens your profile.',
  },
  none: { id: 'sovraSettings.none', defaultMessage: 'None' },
  saveStyle: { id: 'sovraSettings.saveStyle', defaultMessage: 'Save my look' },
  reset: { id: 'sovraSettings.reset', defaultMessage: 'Reset' },
  saved: { id: 'sovraSettings.saved', defaultMessage: 'Looking fabulous' },
  themesTitle: { id: 'sovraSettings.themesTitle', defaultMessage: 'Sovra themes' },
  membershipTitle: { id: 'sovraSettings.membershipTitle', defaultMessage: 'Membership' },
  status: { id: 'sovraSettings.status', defaultMessage: 'Sovra is active' },
  since: { id: 'sovraSettings.since', defaultMessage: 'Since {date}' },
  cancel: { id: 'sovraSettings.cancel', defaultMessage: 'Cancel Sovra' },
});

const EMPTY_SET = '\u2205';

export interface SovraActiveViewProps {
  readonly self: SovraSelf;
  readonly sovra: SovraMembership;
  /** Whether the membership has just begun. */
  readonly celebrating: boolean;
  readonly onSave: (membership: SovraMembership) => Promise<void>;
  readonly onBadgeChange: (isVisible: boolean) => Promise<void>;
  readonly onCancel: () => Promise<void>;
  readonly onError: (error: unknown) => void;
}

/** Lets members choose their style. The style is saved as a whole, the badge is switched immediately. */
export function SovraActiveView({ self, sovra, celebrating, ...on }: SovraActiveViewProps) {
  const { formatMessage } = useAppIntl();
  const isSearch = useContext(SettingsSearchContext);
  const [look, setLook] = useState(() => lookOf(sovra));
  const [isBusy, setBusy] = useState(false);
  const [isCancelling, setCancelling] = useState(false);
  const isDirty = look.name !== sovra.name || look.frame !== sovra.frame || look.effect !== sovra.effect;
  const hasBadge = sovra.badge !== false;

  const change = async (action: () => Promise<void>) => {
    setBusy(true);
    try {
      await action();
    } catch (error) {
      on.onError(error);
    }
    setBusy(false);
  };
  const save = () =>
    change(async () => {
      await on.onSave({ since: sovra.since, ...look });
      toast({ title: formatMessage(MESSAGES.saved) });
    });
  const cancel = async () => {
    if (isCancelling) return;
    setCancelling(true);
    await on.onCancel();
    setCancelling(false);
  };
  return (
    <>
      {!isSearch && (
        <SovraHero>
          <h3 ref={takeLostFocus} tabIndex={-1} className="text-3xl">
            <SovraStyledName
              name={formatMessage(celebrating ? MESSAGES.welcome : MESSAGES.activeTitle)}
              style="aurora"
            />
          </h3>
          <div className="max-w-full rounded-lg bg-background/70 p-4">
            <SovraMessagePreview self={self} name={look.name} frame={look.frame} showBadge={hasBadge}>
              {formatMessage(MESSAGES.previewMessage)}
            </SovraMessagePreview>
          </div>
          <GiftSovraButton size="normal" />
        </SovraHero>
      )}
      <SettingsSection title={formatMessage(MESSAGES.badgeTitle)}>
        <SwitchRow
          label={formatMessage(MESSAGES.showBadge)}
          description={formatMessage(MESSAGES.showBadgeDescription)}
          checked={hasBadge}
          disabled={isBusy || isCancelling}
          onCheckedChange={(isVisible) => void change(() => on.onBadgeChange(isVisible))}
        />
      </SettingsSection>
      <SettingsSection title={formatMessage(MESSAGES.nameStyle)} bare>
        <Choices
          keys={SOVRA_NAME_GRADIENTS}
          value={look.name}
          onChange={(name) => setLook({ ...look, name })}
          draw={(name) => <SovraStyledName name={self.name} style={name} />}
        />
      </SettingsSection>
      <SettingsSection title={formatMessage(MESSAGES.avatarFrame)} bare>
        <Choices
          keys={SOVRA_FRAME_COLORS}
          value={look.frame}
          onChange={(frame) => setLook({ ...look, frame })}
          draw={(frame) => <SovraAvatar self={self} frame={frame} />}
        />
      </SettingsSection>
      <SettingsSection
        title={formatMessage(MESSAGES.profileEffect)}
        footer={formatMessage(MESSAGES.profileEffectFooter)}
        bare
      >
        <div className="flex flex-wrap items-start gap-3">
          {look.effect && <SovraProfileCardPreview self={self} {...look} />}
          <div className="min-w-56 flex-1">
            <Choices
              keys={SOVRA_EFFECTS}
              value={look.effect}
              onChange={(effect) => setLook({ ...look, effect })}
              draw={(effect) => <span className="text-2xl">{effect ? SOVRA_EFFECT_EMOJI[effect] : EMPTY_SET}</span>}
              className="sm:grid-cols-5!"
            />
          </div>
        </div>
      </SettingsSection>
      {isDirty && !isSearch && (
        <div className="cut sticky bottom-2 z-10 flex justify-end gap-2 bg-popover p-2 frame">
          <Button disabled={isBusy} onClick={() => setLook(lookOf(sovra))}>
            {formatMessage(MESSAGES.reset)}
          </Button>
          <Button variant="primary" busy={isBusy} onClick={() => void save()}>
            {formatMessage(MESSAGES.saveStyle)}
          </Button>
        </div>
      )}
      <SovraThemes />
      <SettingsSection title={formatMessage(MESSAGES.membershipTitle)}>
        <SettingsRow
          icon={<Gem />}
          tone="accent2"
          label={formatMessage(MESSAGES.status)}
          description={<Since seconds={sovra.since} />}
        />
        <SettingsRow destructive label={formatMessage(MESSAGES.cancel)} onClick={() => void cancel()} />
      </SettingsSection>
    </>
  );
}

const lookOf = ({ name, frame, effect }: SovraMembership): SovraLook => ({ name, frame, effect });

interface ChoicesProps<Key extends string> {
  readonly keys: readonly Key[];
  readonly value: Key | undefined;
  readonly onChange: (key: Key | undefined) => void;
  readonly draw: (key: Key | undefined) => ReactNode;
  readonly className?: string;
}

/** All choices of one kind, and "none". */
function Choices<Key extends string>({ keys, value, onChange, draw, className }: ChoicesProps<Key>) {
  const none = useAppIntl().formatMessage(MESSAGES.none);
  return (
    <div className={cn('grid grid-cols-3 gap-2 sm:grid-cols-6', className)}>
      {[undefined, ...keys].map((key) => (
        <SovraChoiceTile
          key={key ?? ''}
          active={value === key}
          label={key ? styleLabel(key) : none}
          onClick={() => onChange(key)}
        >
          {draw(key)}
        </SovraChoiceTile>
      ))}
    </div>
  );
}

function SovraThemes() {
  const { formatMessage } = useAppIntl();
  const { theme, customTheme, applyCustomTheme } = useTheme();
  const current = theme === 'custom' ? JSON.stringify(customTheme?.colors) : undefined;
  return (
    <SettingsSection title={formatMessage(MESSAGES.themesTitle)} bare>
      <div className="grid grid-cols-3 gap-2">
        {SOVRA_THEME_PRESETS.map(({ colors, emoji, label }) => (
          <SovraChoiceTile
            key={label}
            active={current === JSON.stringify(colors)}
            label={label}
            onClick={() => applyCustomTheme({ title: label, colors })}
          >
            <span className="grid max-w-full justify-items-center gap-2 py-3">
              <ThemeSwatch colors={colors} className="max-w-full" />
              <span className="max-w-full truncate text-sm font-medium">
                {emoji} {label}
              </span>
            </span>
          </SovraChoiceTile>
        ))}
      </div>
    </SettingsSection>
  );
}

function Since({ seconds }: { readonly seconds: number }) {
  const { formatMessage, locale } = useAppIntl();
  if (seconds === 0) return null;
  const date = new Date(seconds * 1_000).toLocaleDateString(locale, { dateStyle: 'long' });
  return formatMessage(MESSAGES.since, { date });
}
