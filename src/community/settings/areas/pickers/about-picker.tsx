import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { AGE_BANDS, GENDERS } from '../facets/member-facets.ts';
import { ageLabel, GENDER_NAMES } from './about-values.ts';
import type { FacetsProps } from './area-options.tsx';

const VISIBLE = { id: 'aboutPicker.visible', defaultMessage: 'Everybody in the community can see this.' };

const GENDER_EMOJI = { m: '🤦‍♂️', f: '🤦‍♀️' } as const;
const AGE_EMOJI = {
  '13-15': '👶',
  '16-18': '🧒',
  '19-23': '🧑‍🦱',
  '24-29': '🧔',
  '30-39': '👴',
  '40-49': '💀',
  '50+': '👻',
} as const;

export function AboutPicker({ facets, onChange }: FacetsProps) {
  const { formatMessage } = useAppIntl();
  const withEmoji = (emoji: string, text: string) => (
    <>
      <span aria-hidden>{emoji}</span> {text}
    </>
  );
  return (
    <div className="grid gap-4">
      <div className="grid gap-1.5">
        <span className="text-sm text-muted-foreground">{formatMessage(AREAS_MESSAGES.gender)}</span>
        <SegmentedChoice
          label={formatMessage(AREAS_MESSAGES.gender)}
          value={facets.gender}
          onChange={(gender) => onChange({ ...facets, gender })}
          onClear={() => onChange({ ...facets, gender: undefined })}
          options={GENDERS.map((value) => ({
            value,
            label: withEmoji(GENDER_EMOJI[value], formatMessage(GENDER_NAMES[value])),
          }))}
        />
      </div>
      <div className="grid gap-1.5">
        <span className="text-sm text-muted-foreground">{formatMessage(AREAS_MESSAGES.age)}</span>
        <SegmentedChoice
          label={formatMessage(AREAS_MESSAGES.age)}
          value={facets.age}
          onChange={(age) => onChange({ ...facets, age })}
          onClear={() => onChange({ ...facets, age: undefined })}
          options={AGE_BANDS.map((value) => ({ value, label: withEmoji(AGE_EMOJI[value], ageLabel(value)) }))}
        />
      </div>
      <p className="text-sm text-muted-foreground">{formatMessage(VISIBLE)}</p>
    </div>
  );
}
