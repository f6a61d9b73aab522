import { useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { TOPIC_TEXTS } from './topic-messages.ts';
import { topicPathText, type TopicRow } from './topic-rows.ts';

interface TopicChoiceProps {
  readonly topics: readonly TopicRow[];
  readonly chosen: readonly ChannelId[];
  readonly onChange: (chosen: readonly ChannelId[]) => void;
  readonly disabled?: boolean;
}

/** Selects any number of topics. The search includes the names of parent topics. */
export function TopicChoice({ chosen, disabled = false, onChange, topics }: TopicChoiceProps) {
  const { formatMessage, locale } = useAppIntl();
  const [search, setSearch] = useState('');
  const wanted = search.trim().toLocaleLowerCase(locale);
  const rows = topics
    .map((topic) => ({ id: topic.id, path: topicPathText(topic, topics, locale) }))
    .filter(({ path }) => path.toLocaleLowerCase(locale).includes(wanted));
  return (
    <fieldset disabled={disabled} className="grid min-w-0 gap-2">
      <legend className="mb-1 font-medium">{formatMessage(TOPIC_TEXTS.title)}</legend>
      <SearchField placeholder={formatMessage(TOPIC_TEXTS.search)} value={search} onChange={setSearch} />
      <div className="frame cut max-h-56 overflow-y-auto rounded-sm p-1">
        {rows.map(({ id, path }) => (
          <label key={id} className="flex items-center gap-2.5 px-2 py-1.5 hover:bg-wash-2 touch:min-h-11">
            <Checkbox
              checked={chosen.includes(id)}
              onCheckedChange={(isOn) =>
                onChange(isOn === true ? [...chosen, id] : chosen.filter((other) => other !== id))
              }
            />
            <span className="min-w-0 wrap-anywhere">{path}</span>
          </label>
        ))}
        {rows.length === 0 && (
          <p className="px-2 py-1.5 text-sm text-muted-foreground">{formatMessage(TOPIC_TEXTS.noResults)}</p>
        )}
      </div>
    </fieldset>
  );
}
