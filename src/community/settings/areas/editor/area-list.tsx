import { useState, type ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { areaName } from '../catalog/catalog-queries.ts';
import type { CatalogArea, CatalogContent } from '../catalog/types.ts';
import { areSiblings, deleteArea, moveItem, withItem } from './edit-catalog.ts';
import { EDITOR_MESSAGES } from './editor-messages.ts';
import { type EditedItem, ItemDialog } from './item-dialog.tsx';
import { ItemRow } from './item-row.tsx';

export interface EditingProps {
  readonly content: CatalogContent;
  readonly languages: readonly string[];
  readonly disabled: boolean;
  readonly onChange: (content: CatalogContent) => void;
}

/** Opens an area or a group in a dialog. The caller has to render the returned dialog. */
export function useItemDialog({ content, languages, onChange }: EditingProps) {
  const [edited, setEdited] = useState<EditedItem>();
  const save = (next: EditedItem) => {
    onChange(
      next.kind === 'area'
        ? { ...content, areas: withItem(content.areas, next.item) }
        : { ...content, groups: withItem(content.groups, next.item) },
    );
    setEdited(undefined);
  };
  const dialog: ReactNode = edited && (
    <ItemDialog {...{ edited, content, languages }} onSave={save} onClose={() => setEdited(undefined)} />
  );
  return [setEdited, dialog] as const;
}

interface AreaListProps extends EditingProps {
  readonly areas: readonly CatalogArea[];
  readonly onEdit: (edited: EditedItem) => void;
}

export function AreaList({ areas, content, disabled, onChange, onEdit }: AreaListProps) {
  const { formatMessage, locale } = useAppIntl();
  const [ask, question] = useQuestion();
  const remove = async (area: CatalogArea) => {
    const title = formatMessage(EDITOR_MESSAGES.confirmDelete, { name: areaName(area, locale) });
    const isSure = await ask({ title, confirmLabel: formatMessage(COMMON_MESSAGES.delete), tone: 'destructive' });
    if (isSure) onChange(deleteArea(content, area.id));
  };
  return (
    <>
      <ul className="empty:hidden">
        {areas.map((area, index) => (
          <ItemRow
            key={area.id}
            name={areaName(area, locale)}
            emoji={area.emoji}
            position={{ index, count: areas.length }}
            disabled={disabled}
            onEdit={() => onEdit({ kind: 'area', item: area })}
            onMove={(step) => onChange({ ...content, areas: moveItem(content.areas, area.id, step, areSiblings) })}
            onDelete={() => void remove(area)}
          />
        ))}
      </ul>
      {question}
    </>
  );
}
