import { useId, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { FONT_SCALE, setFontScale, useFontScale } from '#src/shell/theme/font-scale.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { Slider } from '#src/shell/ui/inputs/slider.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'fontScaleSettings.label', defaultMessage: 'Text size' },
  description: { id: 'fontScaleSettings.description', defaultMessage: 'Scales text across the app on this device.' },
  reset: { id: 'fontScaleSettings.reset', defaultMessage: 'Reset' },
});

export function FontScaleSettings() {
  const { formatMessage, formatNumber } = useAppIntl();
  const id = useId();
  const scale = useFontScale();
  // The slider grows with the text size, so it would move away from the pointer. The page is only updated when the user
  // releases it.
  const [dragged, setDragged] = useState<number>();
  const shown = dragged ?? scale;
  const percent = formatNumber(shown / 100, { style: 'percent' });
  const letGo = () => {
    if (dragged !== undefined) setFontScale(dragged);
    setDragged(undefined);
  };
  return (
    <SettingsRow
      stack
      controlId={id}
      label={formatMessage(MESSAGES.label)}
      description={formatMessage(MESSAGES.description)}
    >
      <Slider
        id={id}
        className="min-w-24!"
        aria-label={formatMessage(MESSAGES.label)}
        aria-describedby={`${id}-hint`}
        aria-valuetext={percent}
        min={FONT_SCALE.min}
        max={FONT_SCALE.max}
        step={FONT_SCALE.step}
        value={shown}
        onValueChange={dragged === undefined ? setFontScale : setDragged}
        onPointerDown={() => setDragged(scale)}
        onPointerUp={letGo}
        onPointerCancel={letGo}
      />
      <span aria-hidden className="num w-11 flex-none! text-end">
        {percent}
      </span>
      <Button
        size="small"
        className="flex-none!"
        disabled={scale === FONT_SCALE.normal}
        onClick={() => setFontScale(FONT_SCALE.normal)}
      >
        {formatMessage(MESSAGES.reset)}
      </Button>
    </SettingsRow>
  );
}
