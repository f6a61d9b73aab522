import { useContext } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  setReduceEffectPart,
  setReduceEffects,
  useReducedEffects,
  type EffectPart,
} from '#src/shell/gestures/reduced-effects.ts';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'motionSettings.label', defaultMessage: 'Reduce effects' },
  description: { id: 'motionSettings.description', defaultMessage: 'A calmer, lighter app on this device.' },
  system: { id: 'motionSettings.system', defaultMessage: 'On because your device reduces motion.' },
  motion: { id: 'motionSettings.motion', defaultMessage: 'Stop animations' },
  motionHint: { id: 'motionSettings.motionHint', defaultMessage: 'Transitions, spinners and smooth scrolling.' },
  media: { id: 'motionSettings.media', defaultMessage: 'Pause GIFs and animated images' },
  mediaHint: { id: 'motionSettings.mediaHint', defaultMessage: 'They play when you hover over or tap them.' },
  blur: { id: 'motionSettings.blur', defaultMessage: 'Remove blur' },
  blurHint: {
    id: 'motionSettings.blurHint',
    defaultMessage: 'Behind menus and dialogs. Easier on older graphics.',
  },
  flair: { id: 'motionSettings.flair', defaultMessage: 'Hide Sovra halos and effects' },
  flairHint: { id: 'motionSettings.flairHint', defaultMessage: 'Glowing avatar rings and profile particles.' },
});

const PARTS: readonly EffectPart[] = ['motion', 'media', 'blur', 'flair'];

export function MotionSettings() {
  const { formatMessage } = useAppIntl();
  const effects = useReducedEffects();
  const isSearch = useContext(SettingsSearchContext);
  return (
    <>
      <SwitchRow
        label={formatMessage(MESSAGES.label)}
        description={formatMessage(effects.system ? MESSAGES.system : MESSAGES.description)}
        checked={effects.enabled}
        disabled={effects.system}
        onCheckedChange={setReduceEffects}
      />
      {(effects.enabled || isSearch) &&
        PARTS.map((part) => (
          <SwitchRow
            key={part}
            className="ps-8"
            label={formatMessage(MESSAGES[part])}
            description={formatMessage(MESSAGES[`${part}Hint`])}
            checked={effects[part]}
            disabled={!effects.enabled || (part === 'motion' && effects.system)}
            onCheckedChange={(isReduced) => setReduceEffectPart(part, isReduced)}
          />
        ))}
    </>
  );
}
