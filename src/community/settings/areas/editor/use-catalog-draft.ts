import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { translate } from '#src/i18n/translate.ts';
import { uploadEncryptedImage } from '#src/media/encrypted/encrypted-image.ts';
import { encryptedUploadRefusedText } from '#src/media/upload/refusals.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import type { Community, CommunityMetadata } from '#src/community/protocol/types.ts';
import { parseAreasCatalog } from '../catalog/parse-catalog.ts';
import { catalogFingerprint } from '../catalog/serialize-catalog.ts';
import type { CatalogContent } from '../catalog/types.ts';
import { areasCatalogKey, useAreasCatalog, useAreasLoader } from '../catalog/use-areas-catalog.ts';
import { withTrimmedNames } from './edit-catalog.ts';
import { EDITOR_MESSAGES } from './editor-messages.ts';
import { type CatalogChange, saveCatalog } from './save-catalog.ts';

interface Draft extends Pick<CatalogChange, 'was' | 'own' | 'replacesUnreadable'> {
  /** Set after saving. The draft is shown until the published catalog differs from this one. */
  readonly savedBase?: CatalogContent;
}

/** The community's areas with the user's unsaved changes. */
export function useCatalogDraft(community: Community | undefined, metadata: CommunityMetadata | undefined) {
  const { catalog, hasFailed, isLoaded } = useAreasCatalog(metadata);
  const queryClient = useQueryClient();
  const uploads = useMediaUploads();
  const load = useAreasLoader();
  const { mutateAsync: publish } = useCommunityChange(community, saveCatalog);
  const [kept, setKept] = useState<Draft>();
  const draft = kept?.savedBase && kept.savedBase !== catalog ? undefined : kept;
  const unsaved = draft?.savedBase ? undefined : draft;

  const keep: CatalogChange['keep'] = async (json) => {
    const plain = new File([json], 'areas', { type: 'application/octet-stream' });
    const file = await uploadEncryptedImage(plain, uploads, 'areas.enc').catch((error: unknown) => {
      throw new Error(encryptedUploadRefusedText(error) ?? translate(EDITOR_MESSAGES.uploadFailed), { cause: error });
    });
    if (!file.url) throw new Error(translate(EDITOR_MESSAGES.uploadFailed));
    // The user who uploaded the file needn't download it.
    queryClient.setQueryData(areasCatalogKey({ kind: 'file', file }), parseAreasCatalog(JSON.parse(json)));
    return file;
  };
  return {
    content: draft?.own ?? (catalog as CatalogContent),
    isChanged: unsaved !== undefined,
    // Changes published by others don't interrupt the user.
    isLoaded: isLoaded || unsaved !== undefined,
    /** Whether the published catalog can't be read and hasn't been replaced yet. */
    isUnreadable: hasFailed && !draft,
    change: (own: CatalogContent) => {
      const was = unsaved?.was ?? draft?.own ?? catalog;
      const isBack = catalogFingerprint(own) === catalogFingerprint(was);
      const replacesUnreadable = unsaved?.replacesUnreadable ?? (hasFailed && !draft);
      setKept(isBack ? undefined : { was, own, replacesUnreadable });
    },
    save: async () => {
      if (!unsaved) return;
      const own = withTrimmedNames(unsaved.own);
      if (!own) throw new Error(translate(EDITOR_MESSAGES.nameRequired));
      await publish({ ...unsaved, own, load, keep });
      setKept({ ...unsaved, own, savedBase: catalog });
    },
  };
}
