// The common rules for channels and categories: members choose their ids, an unreadable head leaves the previous
// content in place, and a deletion is final.
import { settleDeletedHead } from '../editions/edition-floor.ts';
import { editionsOf } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import type { ControlEdition, Hex64 } from '../types.ts';
import { isClaimed } from './claimed-ids.ts';
import type { FoldPass } from './fold-pass.ts';

export interface DeletableKind<Content, Entry> {
  readonly kind: string;
  readonly mayWrite: (link: EditionLink) => boolean;
  readonly read: (edition: ControlEdition) => Content | undefined;
  readonly isDeletion: (content: Content) => boolean;
  /** `link` is the edition that the content comes from. */
  readonly entryOf: (content: Content, link: EditionLink, isDeleted: boolean) => Entry;
  /** The entries of an earlier fold. They are kept if their editions are missing now. */
  readonly hinted: ReadonlyMap<Hex64, Entry>;
}

export function foldDeletable<Content, Entry>(
  pass: FoldPass,
  { entryOf, hinted, isDeletion, kind, mayWrite, read }: DeletableKind<Content, Entry>,
): Map<Hex64, Entry> {
  const entries = new Map<Hex64, Entry>();
  for (const [entity, links] of editionsOf(pass.working, kind)) {
    if (isClaimed(pass, entity, kind)) continue;
    const candidates = pass.candidatesOf(kind, entity, links, mayWrite);
    const head = pass.pickHead(candidates, mayWrite);
    const isReadable = (link: EditionLink) => read(link.edition) !== undefined;
    const deletions = links.filter((link) => {
      const content = read(link.edition);
      return content !== undefined && isDeletion(content) && mayWrite(link);
    });
    settleDeletedHead(deletions, pass);
    const readableHead =
      head && isReadable(head)
        ? head
        : candidates.find((link) => head && link.version <= head.version && isReadable(link) && mayWrite(link));
    const link = readableHead ?? deletions[0];
    const content = link && read(link.edition);
    if (link && content !== undefined) entries.set(entity, entryOf(content, link, deletions.length > 0));
  }
  for (const [entity, entry] of hinted) {
    if (entries.has(entity) || !pass.lacksFloor(kind, entity) || isClaimed(pass, entity, kind)) continue;
    entries.set(entity, entry);
  }
  return entries;
}
