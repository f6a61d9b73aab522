import { Plus } from 'lucide-react';
import { LANGUAGES } from '#src/i18n/languages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';

const MESSAGES = messageDescriptorMap({
  language: { id: 'languageTabs.language', defaultMessage: 'Language' },
  add: { id: 'languageTabs.add', defaultMessage: 'Add language' },
});

interface LanguageTabsProps {
  /** Language codes. */
  readonly languages: readonly string[];
  readonly value: string | undefined;
  readonly onChange: (code: string) => void;
  readonly disabled?: boolean;
}

/** Selects the language of a text, and adds others. */
export function LanguageTabs({ disabled, languages, onChange, value }: LanguageTabsProps) {
  const { formatMessage } = useAppIntl();
  const others = LANGUAGES.filter(({ code }) => !languages.includes(code));
  return (
    <div className={cn('flex flex-wrap items-center gap-1.5', languages.length === 0 && '-ms-2 touch:-ms-3')}>
      {languages.length > 0 && (
        <SegmentedChoice
          label={formatMessage(MESSAGES.language)}
          value={value}
          onChange={onChange}
          disabled={disabled}
          options={languages.map((code) => ({ value: code, label: code.toUpperCase() }))}
        />
      )}
      {others.length > 0 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton label={formatMessage(MESSAGES.add)} disabled={disabled}>
              <Plus />
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent>
            {others.map(({ code, nativeName }) => (
              <DropdownMenuItem key={code} onSelect={() => onChange(code)}>
                {nativeName}
              </DropdownMenuItem>
            ))}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </div>
  );
}
