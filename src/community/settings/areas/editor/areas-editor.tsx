import { Download, Plus, Tag, Upload } from 'lucide-react';
import { useRef, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { saveBytesToDevice } from '#src/media/device/save-to-device.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { updateTopic } from '#src/community/admin/channels/change-channel.ts';
import { localizedLanguages, pickLocalizedText } from '#src/community/admin/metadata/localized-texts.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useTopics } from '#src/community/features/topics/use-topics.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { importCatalog } from '../catalog/join-catalogs.ts';
import { AREA_KINDS, type AreaKind, type CatalogContent } from '../catalog/types.ts';
import { KIND_NAMES } from '../pickers/facet-sections.ts';
import { CategoryEditor } from './category-editor.tsx';
import { CONTENT_FILE_NAME, parseContentFile, type TopicEdits, writeContentFile } from './content-file.ts';
import { newCategory } from './edit-catalog.ts';
import { EDITOR_MESSAGES } from './editor-messages.ts';
import { KindEditor } from './kind-editor.tsx';
import { useCatalogDraft } from './use-catalog-draft.ts';

const NO_EDITS: TopicEdits = new Map();

/** Editor for the areas that members can choose from. For staff. */
export function AreasEditor() {
  const { formatList, formatMessage, locale } = useAppIntl();
  const { can, community, control } = useCommunityPage();
  const { topics } = useTopics();
  const { mutateAsync: changeTopic } = useCommunityChange(community, updateTopic);
  const draft = useCatalogDraft(community, control?.metadata);
  const { change, content, isLoaded, isUnreadable } = draft;
  const [topicEdits, setTopicEdits] = useState(NO_EDITS);
  const { error, isRunning, run } = useRun(formatMessage(EDITOR_MESSAGES.saveFailed));
  const fileInput = useRef<HTMLInputElement>(null);
  const [chosen, setChosen] = useState<string>();
  const { categories } = content;
  const disabled = !isLoaded || isUnreadable || isRunning;
  const isChanged = draft.isChanged || topicEdits.size > 0;

  const save = () =>
    run(async () => {
      await draft.save();
      for (const { descriptions, id, name, names } of can.manageChannels ? topics : []) {
        const edit = topicEdits.get(id);
        if (!edit) continue;
        const details = { names: { ...names, ...edit.names }, descriptions: { ...descriptions, ...edit.descriptions } };
        await changeTopic({ channelIdHex: id, name, details });
      }
      setTopicEdits(NO_EDITS);
      toast({ title: formatMessage(EDITOR_MESSAGES.saved), variant: 'success' });
    });
  const read = (file: File) =>
    run(async () => {
      const { catalog, topics: edits } = parseContentFile(await file.text()) ?? {};
      if (!catalog && !edits) throw new Error(formatMessage(EDITOR_MESSAGES.importFailed));
      if (catalog) change(importCatalog(content, catalog));
      if (edits) setTopicEdits(edits);
      const counts = { areas: catalog?.areas.length ?? 0, topics: edits?.size ?? 0 };
      toast({ title: formatMessage(EDITOR_MESSAGES.imported, counts) });
    });
  const [ask, question] = useQuestion();
  const addCategory = async () => {
    if (!categories) {
      const kinds = formatList(AREA_KINDS.map((kind) => formatMessage(KIND_NAMES[kind])));
      const isMeant = await ask({
        title: formatMessage(EDITOR_MESSAGES.replaceKinds),
        description: formatMessage(EDITOR_MESSAGES.replaceKindsHint, { kinds }),
        confirmLabel: formatMessage(EDITOR_MESSAGES.addCategory),
      });
      if (!isMeant) return;
    }
    const category = newCategory();
    change({ ...content, categories: [...(categories ?? []), category] });
    setChosen(category.id);
  };

  const tabs = categories
    ? categories.map(({ id, names }) => ({
        id,
        label: pickLocalizedText(names, locale) || formatMessage(EDITOR_MESSAGES.category),
      }))
    : AREA_KINDS.map((kind) => ({ id: kind, label: formatMessage(KIND_NAMES[kind]) }));
  const tab = tabs.some(({ id }) => id === chosen) ? chosen : tabs[0]?.id;
  const category = categories?.find(({ id }) => id === tab);
  const editing = { content, languages: languagesOf(content, locale), disabled, onChange: change };
  return (
    <div className="grid grid-cols-1 gap-4">
      <div className="sticky top-0 z-10 flex items-center gap-2 bg-background py-1">
        <Button size="small" icon={<Plus className="size-4" />} disabled={disabled} onClick={() => void addCategory()}>
          {formatMessage(EDITOR_MESSAGES.category)}
        </Button>
        <span className="flex-1" />
        <IconButton
          label={formatMessage(EDITOR_MESSAGES.import)}
          disabled={!isLoaded || isRunning}
          onClick={() => fileInput.current?.click()}
        >
          <Upload />
        </IconButton>
        <input
          ref={fileInput}
          type="file"
          accept="application/json,.json"
          hidden
          onChange={({ currentTarget }) => {
            const [file] = currentTarget.files ?? [];
            // Allows choosing the same file again.
            currentTarget.value = '';
            if (file) void read(file);
          }}
        />
        <IconButton
          label={formatMessage(EDITOR_MESSAGES.export)}
          disabled={disabled}
          onClick={() =>
            void run(async () => {
              await saveBytesToDevice(CONTENT_FILE_NAME, writeContentFile(content, topics), 'application/json');
            })
          }
        >
          <Download />
        </IconButton>
        {isChanged && (
          <Button
            size="small"
            variant="primary"
            busy={isRunning}
            disabled={!isLoaded || isUnreadable}
            onClick={() => void save()}
          >
            {formatMessage(isRunning ? COMMON_MESSAGES.saving : COMMON_MESSAGES.save)}
          </Button>
        )}
      </div>
      {tabs.length > 0 && (
        <PillTabs
          labels="always"
          tabs={tabs.map((each) => ({ ...each, icon: <Tag aria-hidden className="size-4" /> }))}
          value={tab ?? ''}
          onChange={setChosen}
          className="-mx-1"
        />
      )}
      {(error ?? isUnreadable) && <ErrorLine>{error ?? formatMessage(AREAS_MESSAGES.loadFailed)}</ErrorLine>}
      {category && <CategoryEditor key={category.id} category={category} {...editing} />}
      {!categories && tab && <KindEditor key={tab} kind={tab as AreaKind} {...editing} />}
      {question}
    </div>
  );
}

const languagesOf = ({ areas, categories = [], groups }: CatalogContent, locale: string): readonly string[] =>
  localizedLanguages(
    [
      ...areas.flatMap(({ description, names }) => [names, description]),
      ...categories.flatMap(({ names, states }) => [names, ...states.map((state) => state.names)]),
      ...groups.map(({ names }) => names),
    ],
    locale,
  );
