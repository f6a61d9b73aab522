import { Plus } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { LANGUAGES } from '#src/i18n/languages.ts';
import type { LanguageTexts } from '#src/i18n/language-texts.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { lacksLanguage } from './apply-form-draft.ts';

const MESSAGES = messageDescriptorMap({
  language: { id: 'apply.settings.language', defaultMessage: 'Language' },
  add: { id: 'apply.settings.addLanguage', defaultMessage: 'Add language' },
  untranslated: { id: 'apply.settings.untranslated', defaultMessage: 'Not translated' },
});

export interface EditedLanguage {
  readonly language: string;
  /** The languages with a button. */
  readonly languages: readonly string[];
  readonly onChange: (language: string) => void;
  /** Omitted if the texts can't be edited. */
  readonly onAdd?: ((language: string) => void) | undefined;
}

/** Selects the language in which the texts below are shown and edited. */
export function ApplyLanguagePicker({ edited, texts }: { edited: EditedLanguage; texts: readonly LanguageTexts[] }) {
  const { formatMessage } = useAppIntl();
  const { language, languages, onAdd, onChange } = edited;
  const others = LANGUAGES.filter(({ code }) => !languages.includes(code));
  return (
    <div className="flex items-center gap-1">
      <SegmentedChoice
        label={formatMessage(MESSAGES.language)}
        value={language}
        onChange={onChange}
        options={languages.map((code) => ({
          value: code,
          label: (
            <>
              {code.toUpperCase()}
              {lacksLanguage(texts, code) && <UntranslatedDot />}
            </>
          ),
        }))}
      />
      {onAdd && others.length > 0 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton label={formatMessage(MESSAGES.add)}>
              <Plus className="size-4" />
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start">
            {others.map(({ code, nativeName }) => (
              <DropdownMenuItem key={code} lang={code} onSelect={() => onAdd(code)}>
                {nativeName}
              </DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </div>
  );
}

export function UntranslatedDot() {
  const label = useAppIntl().formatMessage(MESSAGES.untranslated);
  return <span role="img" aria-label={label} data-tip={label} className="ms-1 size-1.5 rounded-full bg-warning" />;
}
