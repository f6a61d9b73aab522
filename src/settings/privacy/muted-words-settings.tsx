import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { normalizeMutedWord } from '#src/chat/render/text/muted-words.ts';
import { TextListRows } from '#src/shell/ui/settings/text-list-rows.tsx';

const MESSAGES = messageDescriptorMap({
  description: {
    id: 'mutedWordsSettings.description',
    defaultMessage: 'Hide messages that contain any of these words or phrases.',
  },
  about: { id: 'mutedWordsSettings.about', defaultMessage: 'About muted words' },
  info: {
    id: 'mutedWordsSettings.info',
    defaultMessage: 'Matching ignores case and only counts whole words. Your own messages are never hidden.',
  },
  unmute: { id: 'mutedWordsSettings.unmute', defaultMessage: 'Unmute {word}' },
  placeholder: { id: 'mutedWordsSettings.placeholder', defaultMessage: 'Word or phrase' },
  add: { id: 'mutedWordsSettings.add', defaultMessage: 'Add muted word' },
});

export function MutedWordsSettings() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const words = useSetting('mutedWords');
  const change = (edit: (words: readonly string[]) => readonly string[]) =>
    updateConfig((current) => ({ ...current, mutedWords: edit(current.mutedWords) }));
  return (
    <SettingsSection id="muted-words">
      <SettingsRow>
        <p className="flex items-center gap-1 text-muted-foreground">
          {formatMessage(MESSAGES.description)}
          <SettingsInfo label={formatMessage(MESSAGES.about)}>{formatMessage(MESSAGES.info)}</SettingsInfo>
        </p>
      </SettingsRow>
      <TextListRows
        entries={words}
        removeLabel={(word) => formatMessage(MESSAGES.unmute, { word })}
        onRemove={(word) => change((current) => current.filter((each) => each !== word))}
        onAdd={(text) => {
          change((current) => withMutedWord(current, text));
          return true;
        }}
        addLabel={formatMessage(MESSAGES.add)}
        placeholder={formatMessage(MESSAGES.placeholder)}
      />
    </SettingsSection>
  );
}

/** Returns the same list if it already contains the word, ignoring case. */
function withMutedWord(words: readonly string[], text: string): readonly string[] {
  const word = normalizeMutedWord(text);
  const isKnown = words.some((each) => each.toLowerCase() === word.toLowerCase());
  return !word || isKnown ? words : [...words, word];
}
