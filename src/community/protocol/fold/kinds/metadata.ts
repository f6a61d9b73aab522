/*
 * Takes the community's metadata from the head edition among those whose authors may manage it.
 */
import { readCommunityMetadata } from '../../editions/edition-contents.ts';
import type { EditionLink } from '../../editions/edition-link.ts';
import { EDITION } from '../../kinds.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import type { ControlState } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';

/** The community's name, description and images. */
export function foldMetadata(pass: FoldPass): Partial<ControlState> {
  const mayWrite = pass.writtenWith(PERMISSIONS.MANAGE_METADATA);
  // Passed to headOf along with the permission check, so that it can tell which editions have
  // content that parses.
  const isReadable = ({ edition }: EditionLink) => readCommunityMetadata(edition) !== undefined;
  const head = pass.headOf(EDITION.metadata, pass.source.ids.community, mayWrite, isReadable);
  // Without a head, the key is omitted rather than set to undefined.
  return head ? { metadata: readCommunityMetadata(head.edition) } : {};
}
