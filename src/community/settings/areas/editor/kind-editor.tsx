import { Plus } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { pickLocalizedText } from '#src/community/admin/metadata/localized-texts.ts';
import type { AreaGroup, AreaKind, CatalogArea } from '../catalog/types.ts';
import { AreaList, type EditingProps, useItemDialog } from './area-list.tsx';
import { deleteGroup, moveItem, newArea, newGroup } from './edit-catalog.ts';
import { EDITOR_MESSAGES } from './editor-messages.ts';
import { ItemRow } from './item-row.tsx';

interface KindEditorProps extends EditingProps {
  readonly kind: AreaKind;
}

/** Edits the areas of one kind, in communities without their own categories. */
export function KindEditor({ kind, ...editing }: KindEditorProps) {
  const { content, disabled, onChange } = editing;
  const { formatMessage, locale } = useAppIntl();
  const [edit, dialog] = useItemDialog(editing);
  const [ask, question] = useQuestion();
  const areas = content.areas.filter((area) => area.kind === kind);
  const addButton = (label: string, onClick: () => void) => (
    <Button
      size="small"
      icon={<Plus className="size-4" />}
      className="justify-self-start"
      disabled={disabled}
      onClick={onClick}
    >
      {label}
    </Button>
  );
  const add = (fields?: Partial<CatalogArea>) => edit({ kind: 'area', item: newArea(kind, fields) });
  const removeGroup = async ({ id, names }: AreaGroup) => {
    const title = formatMessage(EDITOR_MESSAGES.confirmDeleteGroup, { name: pickLocalizedText(names, locale) });
    const isSure = await ask({ title, confirmLabel: formatMessage(COMMON_MESSAGES.delete), tone: 'destructive' });
    if (isSure) onChange(deleteGroup(content, id));
  };
  return (
    <div className="grid grid-cols-1 gap-4">
      {kind === 'discipline' ? (
        <>
          {content.groups.map((group, index) => (
            <div key={group.id} className="grid grid-cols-1 gap-2">
              <ul>
                <ItemRow
                  isStrong
                  name={pickLocalizedText(group.names, locale)}
                  position={{ index, count: content.groups.length }}
                  disabled={disabled}
                  onEdit={() => edit({ kind: 'group', item: group })}
                  onMove={(step) => onChange({ ...content, groups: moveItem(content.groups, group.id, step) })}
                  onDelete={() => void removeGroup(group)}
                />
              </ul>
              <div className="grid grid-cols-1 gap-2 ps-4">
                <AreaList {...editing} areas={areas.filter((area) => area.group === group.id)} onEdit={edit} />
                {addButton(formatMessage(COMMON_MESSAGES.add), () =>
                  add({ group: group.id, parent: group.directions[0] }),
                )}
              </div>
            </div>
          ))}
          {addButton(formatMessage(EDITOR_MESSAGES.addGroup), () => edit({ kind: 'group', item: newGroup() }))}
        </>
      ) : (
        <>
          <AreaList {...editing} areas={areas} onEdit={edit} />
          {addButton(formatMessage(COMMON_MESSAGES.add), () => add())}
        </>
      )}
      {dialog}
      {question}
    </div>
  );
}
