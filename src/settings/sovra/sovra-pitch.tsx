import { Check, Gem } from 'lucide-react';
import { useContext, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SOVRA_THEME_PRESETS } from '#src/personal/sovra/looks.ts';
import { SOVRA_FRAME_COLORS, SOVRA_NAME_GRADIENTS } from '#src/personal/sovra/membership.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { GiftSovraButton } from './gift/gift-sovra-button.tsx';
import {
  SovraAvatar,
  SovraHero,
  SovraMessagePreview,
  SovraProfileCardPreview,
  SovraStyledName,
  ThemeSwatch,
  type SovraSelf,
} from './previews.tsx';

const MESSAGES = messageDescriptorMap({
  tagline: {
    id: 'sovraSettings.tagline',
    defaultMessage: 'Everything OSTREL already does, plus some shiny extras, for the low price of nothing.',
  },
  perksTitle: { id: 'sovraSettings.perksTitle', defaultMessage: 'What you get' },
  extrasTitle: { id: 'sovraSettings.extrasTitle', defaultMessage: 'Also included' },
  getSovra: { id: 'sovraSettings.getSovra', defaultMessage: 'Get Sovra for $0.00/month' },
  noTrial: { id: 'sovraSettings.noTrial', defaultMessage: "No free trial, because it's free forever." },
});

const FEATURES = messageDescriptorMap({
  badge: { id: 'sovraSettings.feature.badge', defaultMessage: 'The Sovra badge' },
  badgeBody: {
    id: 'sovraSettings.feature.badgeBody',
    defaultMessage: 'Shown next to your name to everyone on OSTREL, so they know you paid $0.00 for it.',
  },
  names: { id: 'sovraSettings.feature.names', defaultMessage: 'Name styles' },
  namesBody: {
    id: 'sovraSettings.feature.namesBody',
    defaultMessage: 'A shimmering gradient on your name in chats and member lists.',
  },
  frames: { id: 'sovraSettings.feature.frames', defaultMessage: 'Avatar frames' },
  framesBody: {
    id: 'sovraSettings.feature.framesBody',
    defaultMessage: 'A glow around your picture, wherever it shows up.',
  },
  effects: { id: 'sovraSettings.feature.effects', defaultMessage: 'Profile effects' },
  effectsBody: {
    id: 'sovraSettings.feature.effectsBody',
    defaultMessage: 'Sparkles, hearts or stars burst out when someone opens your profile.',
  },
  themes: { id: 'sovraSettings.feature.themes', defaultMessage: 'Sovra themes' },
  themesBody: { id: 'sovraSettings.feature.themesBody', defaultMessage: 'Exclusive color themes for the whole app.' },
});

const EXTRAS = Object.values(
  messageDescriptorMap({
    encryption: {
      id: 'sovraSettings.perk.encryption',
      defaultMessage: 'End-to-end encryption (you already had it)',
    },
    ads: { id: 'sovraSettings.perk.ads', defaultMessage: 'Zero ads (there never were any)' },
    data: {
      id: 'sovraSettings.perk.data',
      defaultMessage: "We still don't sell your data. We don't even have it.",
    },
    uploads: {
      id: 'sovraSettings.perk.uploads',
      defaultMessage: 'Bigger uploads, as big as your Blossom server allows',
    },
    feeling: { id: 'sovraSettings.perk.feeling', defaultMessage: 'A warm, premium feeling' },
  }),
);

export interface SovraPitchProps {
  readonly self: SovraSelf;
  readonly onContinue: () => void;
}

export function SovraPitch({ self, onContinue }: SovraPitchProps) {
  const { formatMessage } = useAppIntl();
  const isSearch = useContext(SettingsSearchContext);
  return (
    <>
      {!isSearch && (
        <SovraHero>
          <span aria-hidden className="tile tile-big cut [--tone:var(--ink-accent2)]">
            <Gem />
          </span>
          <h3 ref={takeLostFocus} tabIndex={-1} className="text-3xl">
            <SovraStyledName name="OSTREL Sovra" style="aurora" />
          </h3>
          <p className="max-w-96 text-base text-balance">{formatMessage(MESSAGES.tagline)}</p>
          <GiftSovraButton size="normal" />
        </SovraHero>
      )}
      <SettingsSection title={formatMessage(MESSAGES.perksTitle)} bare>
        <div className="grid gap-3 sm:grid-cols-2">
          <SovraFeatureCard
            wide
            art={<SovraMessagePreview self={self} name="aurora" frame="glow" />}
            title={formatMessage(FEATURES.badge)}
            body={formatMessage(FEATURES.badgeBody)}
          />
          <SovraFeatureCard
            art={
              <div className="grid max-w-full grid-cols-1 justify-items-center text-lg">
                {SOVRA_NAME_GRADIENTS.slice(0, 3).map((style) => (
                  <SovraStyledName key={style} name={self.name} style={style} />
                ))}
              </div>
            }
            title={formatMessage(FEATURES.names)}
            body={formatMessage(FEATURES.namesBody)}
          />
          <SovraFeatureCard
            art={
              <div className="flex gap-4">
                {SOVRA_FRAME_COLORS.slice(0, 4).map((frame) => (
                  <SovraAvatar key={frame} self={self} frame={frame} />
                ))}
              </div>
            }
            title={formatMessage(FEATURES.frames)}
            body={formatMessage(FEATURES.framesBody)}
          />
          <SovraFeatureCard
            art={<SovraProfileCardPreview self={self} effect="sparkles" frame="gold" name="gold" />}
            title={formatMessage(FEATURES.effects)}
            body={formatMessage(FEATURES.effectsBody)}
          />
          <SovraFeatureCard
            art={
              <div className="flex items-center -space-x-4">
                {SOVRA_THEME_PRESETS.map(({ colors, label }, index) => (
                  <ThemeSwatch
                    key={label}
                    colors={colors}
                    className={index === 1 ? 'relative z-1 h-24 w-24' : 'h-18 w-18!'}
                  />
                ))}
              </div>
            }
            title={formatMessage(FEATURES.themes)}
            body={formatMessage(FEATURES.themesBody)}
          />
        </div>
      </SettingsSection>
      <SettingsSection title={formatMessage(MESSAGES.extrasTitle)}>
        {EXTRAS.map((perk) => (
          <SettingsRow key={perk.id}>
            <Check aria-hidden className="size-4 flex-none" />
            <span className="min-w-0 flex-1">{formatMessage(perk)}</span>
          </SettingsRow>
        ))}
      </SettingsSection>
      {!isSearch && (
        <div className="grid gap-2 text-center">
          <Button variant="primary" size="large" icon={<Gem aria-hidden className="size-4" />} onClick={onContinue}>
            {formatMessage(MESSAGES.getSovra)}
          </Button>
          <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.noTrial)}</p>
        </div>
      )}
    </>
  );
}

interface SovraFeatureCardProps {
  readonly art: ReactNode;
  readonly title: string;
  readonly body: string;
  /** Whether it is two columns wide. */
  readonly wide?: boolean;
}

const SovraFeatureCard = ({ art, title, body, wide = false }: SovraFeatureCardProps) => (
  <div className={cn('grid content-start rounded-lg border border-line bg-card', wide && 'sm:col-span-2')}>
    <div
      aria-hidden
      className={cn('grid place-items-center overflow-hidden border-b border-line p-4', wide ? 'h-24' : 'h-44')}
    >
      {art}
    </div>
    <div className="p-4">
      <h4 className="font-semibold">{title}</h4>
      <p className="text-sm text-muted-foreground">{body}</p>
    </div>
  </div>
);
