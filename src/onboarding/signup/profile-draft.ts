// The user's unfinished first profile. It is stored, so that it survives a reload and appears in other tabs.
import { useState } from 'react';
import type { ProfileImage } from '#src/media/upload/use-upload-file.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { signupProfileDraftKey } from '#src/core/names/storage-keys.ts';

export interface ProfileDraft {
  readonly name: string;
  readonly picture?: ProfileImage | undefined;
}

export function useProfileDraft(pubkey: string) {
  const [draft, setDraft] = useState(() => readDraft(pubkey));
  const change = (part: Partial<ProfileDraft>) => {
    // Reads the stored draft, because the user may have typed more while an upload was running.
    const next = { ...readDraft(pubkey), ...part };
    writeLocal(signupProfileDraftKey(pubkey), JSON.stringify(next));
    setDraft(next);
  };
  return { draft, change };
}

export const forgetProfileDraft = (pubkey: string): void => void writeLocal(signupProfileDraftKey(pubkey), null);

function readDraft(pubkey: string): ProfileDraft {
  const { name, picture } = readLocalObject(signupProfileDraftKey(pubkey)) ?? {};
  const { url, imeta } = (picture ?? {}) as Partial<ProfileImage>;
  const isImage = typeof url === 'string' && Array.isArray(imeta) && imeta.every((item) => typeof item === 'string');
  return { name: typeof name === 'string' ? name : '', ...(isImage && { picture: { url, imeta } }) };
}
