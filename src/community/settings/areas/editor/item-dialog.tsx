import { useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import {
  type LocalizedTexts,
  pickLocalizedText,
  trimLocalizedTexts,
} from '#src/community/admin/metadata/localized-texts.ts';
import { LanguageTabs } from '#src/community/features/topics/language-tabs.tsx';
import { areaName } from '../catalog/catalog-queries.ts';
import type { AreaGroup, CatalogArea, CatalogContent } from '../catalog/types.ts';
import { possibleParents } from './edit-catalog.ts';
import { EDITOR_MESSAGES } from './editor-messages.ts';
import { EmojiButton } from './emoji-button.tsx';
import { DescriptionField, NameField } from './text-by-language.tsx';

/** An area or a group of disciplines, in its state when the dialog was opened. */
export type EditedItem =
  | { readonly kind: 'area'; readonly item: CatalogArea }
  | { readonly kind: 'group'; readonly item: AreaGroup };

interface ItemDialogProps {
  readonly edited: EditedItem;
  readonly content: CatalogContent;
  readonly languages: readonly string[];
  readonly onClose: () => void;
  readonly onSave: (edited: EditedItem) => void;
}

export function ItemDialog({ content, edited, languages, onClose, onSave }: ItemDialogProps) {
  const { formatMessage, locale } = useAppIntl();
  const [draft, setDraft] = useState(edited);
  const [language, setLanguage] = useState(languages[0] ?? 'en');
  const [isNameMissing, setNameMissing] = useState(false);
  const { item } = draft;
  const fallback = edited.kind === 'group' ? EDITOR_MESSAGES.group : EDITOR_MESSAGES.name;
  const title = pickLocalizedText(edited.item.names, locale) || formatMessage(fallback);
  const rename = (names: LocalizedTexts) =>
    setDraft(
      draft.kind === 'area'
        ? { kind: 'area', item: { ...draft.item, names } }
        : { kind: 'group', item: { ...draft.item, names } },
    );
  const changeArea = (next: CatalogArea) => setDraft({ kind: 'area', item: next });
  const finish = () => {
    const names = trimLocalizedTexts(item.names);
    setNameMissing(!names);
    if (!names) return;
    onSave(
      draft.kind === 'group'
        ? { kind: 'group', item: { ...draft.item, names } }
        : { kind: 'area', item: tidyArea({ ...draft.item, names }) },
    );
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle className="pe-8 wrap-anywhere">{title}</DialogTitle>
        <form
          className="grid grid-cols-1 gap-3"
          onSubmit={(event) => {
            event.preventDefault();
            // React bubbles the event to the part of the page that renders the dialog, which has its own forms.
            event.stopPropagation();
            finish();
          }}
        >
          <LanguageTabs languages={[...new Set([...languages, language])]} value={language} onChange={setLanguage} />
          <div className="flex items-center gap-1">
            {draft.kind === 'area' && (
              <EmojiButton value={draft.item.emoji} onChange={(emoji) => changeArea({ ...draft.item, emoji })} />
            )}
            <NameField
              label={formatMessage(EDITOR_MESSAGES.name)}
              language={language}
              texts={item.names}
              onChange={rename}
            />
          </div>
          {draft.kind === 'area' ? (
            <AreaFields area={draft.item} content={content} language={language} onChange={changeArea} />
          ) : (
            <GroupFields
              group={draft.item}
              content={content}
              onChange={(next) => setDraft({ kind: 'group', item: next })}
            />
          )}
          {isNameMissing && <ErrorLine>{formatMessage(EDITOR_MESSAGES.nameRequired)}</ErrorLine>}
          <div className="dialog-footer">
            <Button variant="ghost" onClick={onClose}>
              {formatMessage(COMMON_MESSAGES.cancel)}
            </Button>
            <Button type="submit" variant="primary">
              {formatMessage(COMMON_MESSAGES.done)}
            </Button>
          </div>
        </form>
      </DialogContent>
    </Dialog>
  );
}

function tidyArea(area: CatalogArea): CatalogArea {
  const aliases = area.aliases?.map((alias) => alias.trim()).filter(Boolean);
  return {
    ...area,
    description: trimLocalizedTexts(area.description),
    code: area.code?.trim() || undefined,
    aliases: aliases && aliases.length > 0 ? aliases : undefined,
  };
}

interface AreaFieldsProps {
  readonly area: CatalogArea;
  readonly content: CatalogContent;
  readonly language: string;
  readonly onChange: (area: CatalogArea) => void;
}

function AreaFields({ area, content, language, onChange }: AreaFieldsProps) {
  const { formatMessage, locale } = useAppIntl();
  const canBeGrouped = area.category !== undefined || area.kind === 'discipline';
  const nameOf = (one: CatalogArea) => [one.emoji, areaName(one, locale)].filter(Boolean).join(' ');
  return (
    <>
      <DescriptionField
        label={formatMessage(EDITOR_MESSAGES.description)}
        language={language}
        texts={area.description}
        onChange={(description) => onChange({ ...area, description })}
      />
      {canBeGrouped && content.groups.length > 0 && (
        <PlaceChoice
          label={formatMessage(EDITOR_MESSAGES.group)}
          value={area.group}
          // Without a category or a group, the area wouldn't be shown anywhere.
          canBeNone={area.category !== undefined}
          options={content.groups.map(({ id, names }) => ({ id, name: pickLocalizedText(names, locale) }))}
          onChange={(group) => onChange({ ...area, group })}
        />
      )}
      {canBeGrouped && (
        <PlaceChoice
          label={formatMessage(EDITOR_MESSAGES.direction)}
          value={area.parent}
          canBeNone
          options={possibleParents(content, area).map((one) => ({ id: one.id, name: nameOf(one) }))}
          onChange={(parent) => onChange({ ...area, parent })}
        />
      )}
      {area.kind === 'language' && (
        <>
          <Input
            aria-label={formatMessage(EDITOR_MESSAGES.code)}
            placeholder={formatMessage(EDITOR_MESSAGES.code)}
            maxLength={8}
            autoComplete="off"
            value={area.code ?? ''}
            onChange={(event) => onChange({ ...area, code: event.currentTarget.value })}
          />
          <Input
            aria-label={formatMessage(EDITOR_MESSAGES.aliases)}
            placeholder={formatMessage(EDITOR_MESSAGES.aliases)}
            autoComplete="off"
            value={area.aliases?.join(',') ?? ''}
            onChange={(event) => onChange({ ...area, aliases: event.currentTarget.value.split(',') })}
          />
        </>
      )}
    </>
  );
}

interface PlaceChoiceProps {
  readonly label: string;
  readonly value: string | undefined;
  readonly options: readonly { readonly id: string; readonly name: string }[];
  readonly canBeNone: boolean;
  readonly onChange: (id: string | undefined) => void;
}

const NOWHERE = 'none';

function PlaceChoice({ canBeNone, label, onChange, options, value }: PlaceChoiceProps) {
  const { formatMessage } = useAppIntl();
  const chosen = options.some(({ id }) => id === value) ? value : undefined;
  return (
    <label className="grid gap-1 font-medium">
      {label}
      <Select
        value={chosen ?? (canBeNone ? NOWHERE : '')}
        onValueChange={(id) => onChange(id === NOWHERE ? undefined : id)}
      >
        <SelectTrigger aria-label={label}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {canBeNone && <SelectItem value={NOWHERE}>{formatMessage(EDITOR_MESSAGES.hidden)}</SelectItem>}
          {options.map(({ id, name }) => (
            <SelectItem key={id} value={id}>
              {name}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </label>
  );
}

interface GroupFieldsProps {
  readonly group: AreaGroup;
  readonly content: CatalogContent;
  readonly onChange: (group: AreaGroup) => void;
}

/** Selects the directions for which the group is offered. */
function GroupFields({ content, group, onChange }: GroupFieldsProps) {
  const { formatMessage, locale } = useAppIntl();
  const { directions } = group;
  return (
    <fieldset className="grid gap-1.5">
      <legend className="mb-1 font-medium">{formatMessage(EDITOR_MESSAGES.groupDirections)}</legend>
      {content.areas
        .filter(({ kind }) => kind === 'direction')
        .map((area) => (
          <label key={area.id} className="flex min-h-8 items-center gap-2 touch:min-h-11">
            <Checkbox
              checked={directions.includes(area.id)}
              onCheckedChange={(isOn) => {
                const others = directions.filter((id) => id !== area.id);
                onChange({ ...group, directions: isOn === true ? [...others, area.id] : others });
              }}
            />
            <span className="wrap-anywhere">
              {area.emoji && <span aria-hidden>{area.emoji} </span>}
              {areaName(area, locale)}
            </span>
          </label>
        ))}
    </fieldset>
  );
}
