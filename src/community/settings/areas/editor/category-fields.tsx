import { Plus } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { passFocusOn } from '#src/shell/ui/focus/pass-focus-on.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { Switch } from '#src/shell/ui/inputs/switch.tsx';
import { LanguageTabs } from '#src/community/features/topics/language-tabs.tsx';
import { ItemButtons } from '../../item-buttons.tsx';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { ABOUT_FIELDS, type AboutField, type AreaCategory, type AreaState, PLACEMENTS } from '../catalog/types.ts';
import { moveItem, newState, withItem, withoutItem } from './edit-catalog.ts';
import { EDITOR_MESSAGES } from './editor-messages.ts';
import { NameField } from './text-by-language.tsx';

interface CategoryFieldsProps {
  readonly category: AreaCategory;
  readonly languages: readonly string[];
  readonly disabled: boolean;
  readonly onChange: (category: AreaCategory) => void;
  /** Buttons next to the languages. */
  readonly children: ReactNode;
}

const AREAS = 'areas';

/** Edits a category's name, what it represents, and the possible states of its areas. */
export function CategoryFields({ category, children, disabled, languages, onChange }: CategoryFieldsProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const [language, setLanguage] = useState(languages[0] ?? 'en');
  const { aboutField, competence, names, states } = category;
  const changeStates = (next: readonly AreaState[]) => onChange({ ...category, states: next });
  const changeKind = (kind: AboutField | typeof AREAS) => {
    const { aboutField: _, ...plain } = category;
    onChange(kind === AREAS ? plain : { ...plain, aboutField: kind });
  };
  return (
    <fieldset className="grid min-w-0 gap-3" disabled={disabled}>
      <div className="flex items-start justify-between gap-2">
        <LanguageTabs
          languages={[...new Set([...languages, language])]}
          value={language}
          onChange={setLanguage}
          disabled={disabled}
        />
        {children}
      </div>
      <NameField
        label={formatMessage(EDITOR_MESSAGES.name)}
        language={language}
        texts={names}
        onChange={(next) => onChange({ ...category, names: next })}
      />
      <SegmentedChoice<AboutField | typeof AREAS>
        label={formatMessage(EDITOR_MESSAGES.category)}
        value={aboutField ?? AREAS}
        disabled={disabled}
        onChange={changeKind}
        options={[
          { value: AREAS, label: formatMessage(EDITOR_MESSAGES.category) },
          ...ABOUT_FIELDS.map((field) => ({ value: field, label: formatMessage(AREAS_MESSAGES[field]) })),
        ]}
      />
      <div className="flex items-center justify-between">
        <Label htmlFor={`${id}-star`}>{formatMessage(EDITOR_MESSAGES.expertise)}</Label>
        <Switch
          id={`${id}-star`}
          checked={competence}
          disabled={disabled}
          onCheckedChange={(next) => onChange({ ...category, competence: next })}
        />
      </div>
      <fieldset className="grid min-w-0 gap-2">
        <legend className="mb-1 font-medium">{formatMessage(EDITOR_MESSAGES.states)}</legend>
        {states.map((state, index) => (
          <div key={state.id} ref={passFocusOn} className="flex flex-wrap items-center gap-1.5">
            <div className="min-w-0 grow basis-40">
              <NameField
                label={formatMessage(EDITOR_MESSAGES.name)}
                language={language}
                texts={state.names}
                onChange={(next) => changeStates(withItem(states, { ...state, names: next }))}
              />
            </div>
            <Select
              value={state.placement}
              disabled={disabled}
              onValueChange={(next) => {
                const placement = PLACEMENTS.find((known) => known === next) ?? state.placement;
                changeStates(withItem(states, { ...state, placement }));
              }}
            >
              <SelectTrigger aria-label={formatMessage(EDITOR_MESSAGES.placement)} className="w-36">
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {PLACEMENTS.map((placement) => (
                  <SelectItem key={placement} value={placement}>
                    {formatMessage(EDITOR_MESSAGES[placement])}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
            <ItemButtons
              labels={EDITOR_MESSAGES}
              position={{ index, count: states.length }}
              disabled={disabled}
              onMove={(step) => changeStates(moveItem(states, state.id, step))}
              onDelete={() => changeStates(withoutItem(states, state.id))}
            />
          </div>
        ))}
        <Button
          size="small"
          icon={<Plus className="size-4" />}
          className="justify-self-start"
          disabled={disabled}
          onClick={() => changeStates([...states, newState()])}
        >
          {formatMessage(COMMON_MESSAGES.add)}
        </Button>
      </fieldset>
    </fieldset>
  );
}
