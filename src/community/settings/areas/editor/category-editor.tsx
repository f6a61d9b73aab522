import { Plus } from 'lucide-react';
import { useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { baseLanguage } from '#src/i18n/languages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { passFocusOn } from '#src/shell/ui/focus/pass-focus-on.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Textarea } from '#src/shell/ui/inputs/input.tsx';
import { ItemButtons } from '../../item-buttons.tsx';
import type { AreaCategory } from '../catalog/types.ts';
import { AreaList, type EditingProps, useItemDialog } from './area-list.tsx';
import { CategoryFields } from './category-fields.tsx';
import { areasOfLines, changeCategory, deleteCategory, moveItem, newAreaIn } from './edit-catalog.ts';
import { EDITOR_MESSAGES } from './editor-messages.ts';

interface CategoryEditorProps extends EditingProps {
  readonly category: AreaCategory;
}

export function CategoryEditor({ category, ...editing }: CategoryEditorProps) {
  const { content, disabled, languages, onChange } = editing;
  const { formatMessage, locale } = useAppIntl();
  const [lines, setLines] = useState('');
  const [edit, dialog] = useItemDialog(editing);
  const { categories = [] } = content;
  const index = categories.findIndex(({ id }) => id === category.id);
  const addLines = () => {
    onChange({ ...content, areas: [...content.areas, ...areasOfLines(lines, baseLanguage(locale), category)] });
    setLines('');
  };
  const add = formatMessage(COMMON_MESSAGES.add);
  return (
    <div ref={passFocusOn} className="grid grid-cols-1 gap-5">
      <div className="settings-panel p-3">
        <CategoryFields
          category={category}
          languages={languages}
          disabled={disabled}
          onChange={(next) => onChange(changeCategory(content, next))}
        >
          <ItemButtons
            labels={EDITOR_MESSAGES}
            position={{ index, count: categories.length }}
            disabled={disabled}
            onMove={(step) => onChange({ ...content, categories: moveItem(categories, category.id, step) })}
            onDelete={() => onChange(deleteCategory(content, category.id))}
          />
        </CategoryFields>
      </div>
      <AreaList {...editing} areas={content.areas.filter((area) => area.category === category.id)} onEdit={edit} />
      <Button
        icon={<Plus className="size-4" />}
        className="justify-self-start"
        disabled={disabled}
        onClick={() => edit({ kind: 'area', item: newAreaIn(category) })}
      >
        {add}
      </Button>
      <div className="grid gap-2">
        <Textarea
          aria-label={formatMessage(EDITOR_MESSAGES.bulk)}
          placeholder={formatMessage(EDITOR_MESSAGES.bulk)}
          rows={4}
          className="h-auto! min-h-24 py-2"
          disabled={disabled}
          value={lines}
          onChange={(event) => setLines(event.currentTarget.value)}
        />
        <Button className="justify-self-start" disabled={disabled || !lines.trim()} onClick={addLines}>
          {add}
        </Button>
      </div>
      {dialog}
    </div>
  );
}
