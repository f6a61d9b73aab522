import type { ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SOVRA_EFFECT_EMOJI } from '#src/personal/sovra/looks.ts';
import {
  SOVRA_EFFECTS,
  SOVRA_FRAME_COLORS,
  SOVRA_NAME_GRADIENTS,
  sovraFrameStyle,
  type SovraLook,
} from '#src/personal/sovra/membership.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { SovraChoiceTile, SovraStyledName, styleLabel } from '../previews.tsx';

const MESSAGES = messageDescriptorMap({
  name: { id: 'giftPage.pickName', defaultMessage: 'Name' },
  frame: { id: 'giftPage.pickFrame', defaultMessage: 'Glow' },
  effect: { id: 'giftPage.pickEffect', defaultMessage: 'Effect' },
});

interface GiftLookPickerProps {
  readonly look: SovraLook;
  readonly onChange: (look: SovraLook) => void;
}

export function GiftLookPicker({ look, onChange }: GiftLookPickerProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="grid w-full gap-3 rounded-lg bg-background/60 p-4 text-start">
      <Group
        label={formatMessage(MESSAGES.name)}
        keys={SOVRA_NAME_GRADIENTS}
        value={look.name}
        onChange={(name) => onChange({ ...look, name })}
        draw={(name) => <SovraStyledName name="Aa" style={name} className="text-lg" />}
      />
      <Group
        label={formatMessage(MESSAGES.frame)}
        keys={SOVRA_FRAME_COLORS}
        value={look.frame}
        onChange={(frame) => onChange({ ...look, frame })}
        draw={(frame) => <span className="sovra-dot" {...sovraFrameStyle(frame)} />}
      />
      <Group
        label={formatMessage(MESSAGES.effect)}
        keys={SOVRA_EFFECTS}
        value={look.effect}
        onChange={(effect) => onChange({ ...look, effect })}
        draw={(effect) => <span className="text-2xl">{SOVRA_EFFECT_EMOJI[effect]}</span>}
        className="grid-cols-4!"
      />
    </div>
  );
}

interface GroupProps<Key extends string> {
  readonly label: string;
  readonly keys: readonly Key[];
  readonly value: Key | undefined;
  readonly onChange: (key: Key) => void;
  readonly draw: (key: Key) => ReactNode;
  readonly className?: string;
}

const Group = <Key extends string>({ label, keys, value, onChange, draw, className }: GroupProps<Key>) => (
  <div role="group" aria-label={label}>
    <p aria-hidden className="caps mb-1.5">
      {label}
    </p>
    <div className={cn('grid grid-cols-5 gap-2', className)}>
      {keys.map((key) => (
        <SovraChoiceTile key={key} active={key === value} label={styleLabel(key)} onClick={() => onChange(key)}>
          {draw(key)}
        </SovraChoiceTile>
      ))}
    </div>
  </div>
);
