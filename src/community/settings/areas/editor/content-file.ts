// An import and export file with a community's areas and the translations of its topics.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { parseChannelId } from '#src/core/contracts/ids.ts';
import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import { type LocalizedTexts, parseLocalizedTexts } from '#src/community/admin/metadata/localized-texts.ts';
import { MAX_NAME_BYTES } from '#src/community/protocol/editions/community-metadata.ts';
import { parseAreasCatalog } from '../catalog/parse-catalog.ts';
import { serializeAreasCatalog } from '../catalog/serialize-catalog.ts';
import type { AreasCatalog, CatalogContent } from '../catalog/types.ts';

export const CONTENT_FILE_NAME = 'community-content.json';

export interface TopicTexts {
  readonly names?: LocalizedTexts | undefined;
  readonly descriptions?: LocalizedTexts | undefined;
}
export type TopicEdits = ReadonlyMap<ChannelId, TopicTexts>;

interface ContentFile {
  readonly catalog?: AreasCatalog | undefined;
  readonly topics?: TopicEdits | undefined;
}

/** `undefined` if the file contains neither areas nor topics. */
export function parseContentFile(text: string): ContentFile | undefined {
  const file = parseJsonObject(text);
  if (!file) return undefined;
  const { areas, topics } = file;
  // Also accepts a file that only contains the stored areas.
  const isCatalog = isRecord(areas) && file['v'] === 1 && !isRecord(areas['areas']);
  const catalog = parseAreasCatalog(isCatalog ? file : areas);
  const edits = parseTopicEdits(isRecord(topics) && isRecord(topics['topics']) ? topics['topics'] : topics);
  return catalog || edits ? { catalog, topics: edits } : undefined;
}

function parseTopicEdits(value: unknown): TopicEdits | undefined {
  if (!isRecord(value)) return undefined;
  const edits = Object.entries(value).flatMap(([key, texts]): [ChannelId, TopicTexts][] => {
    const id = parseChannelId(key);
    if (!id || !isRecord(texts)) return [];
    const names = parseLocalizedTexts(texts['names'], MAX_NAME_BYTES);
    const descriptions = parseLocalizedTexts(texts['descriptions']);
    return names || descriptions ? [[id, { names, descriptions }]] : [];
  });
  return new Map(edits);
}

export function writeContentFile(content: CatalogContent, topics: readonly (TopicTexts & { readonly id: string })[]) {
  const texts = topics.flatMap(({ descriptions, id, names }) =>
    names || descriptions ? [[id, { names, descriptions }]] : [],
  );
  const file = { areas: serializeAreasCatalog(content), topics: { v: 1, topics: Object.fromEntries(texts) } };
  return new TextEncoder().encode(`${JSON.stringify(file, null, 2)}\n`);
}
