import { useMutation } from '@tanstack/react-query';
import { useContext } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { resolveBlossomServers } from '#src/core/media/media-servers.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { buildImetaTag } from '#src/core/profiles/imeta.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { prepareImageForUpload } from '../prepare/prepare-image-for-upload.ts';
import type { BlossomUploadTags } from './blossom-reply.ts';
import { copyToMediaServers } from './copy-to-media-servers.ts';
import { preflightMediaServers, type UploadDescriptor, type UploadRefusal } from './refusals.ts';
import { uploadToBlossom, type BlossomUploadOptions } from './upload-to-blossom.ts';

const NOT_LOGGED_IN = messageDescriptor({
  id: 'useUploadFile.notLoggedIn',
  defaultMessage: 'Must be logged in to upload files',
});

export interface MediaUploads {
  readonly upload: (file: File, options?: Omit<BlossomUploadOptions, 'preferred'>) => Promise<BlossomUploadTags>;
  /** Why no server of the account would accept such a file. Undefined if one may. */
  readonly preflight: (descriptor: UploadDescriptor, signal?: AbortSignal) => Promise<UploadRefusal | undefined>;
}

/** Uploads files to the account's media servers. */
export function useMediaUploads(): MediaUploads {
  const { requireSigner, servers, preferred } = useOwnServers();
  return {
    upload: async (file, options) => uploadToBlossom(file, servers, requireSigner(), { ...options, preferred }),
    preflight: (descriptor, signal) => preflightMediaServers(servers, descriptor, signal),
  };
}

/** Copies a file from the web to the account's media servers, and resolves to its new URL. */
export function useCopyToMediaServers(): (url: string) => Promise<string> {
  const { requireSigner, ...servers } = useOwnServers();
  const policy = useMediaPolicy();
  return async (url) => copyToMediaServers(url, { ...servers, policy, signer: requireSigner() });
}

export interface ProfileImage {
  readonly url: string;
  /** For the tags of the profile. */
  readonly imeta: string[];
}

/** Uploads a profile picture or banner, which is public. Removes the photo's location and camera data. */
export function useUploadProfileImage() {
  const { upload } = useMediaUploads();
  const { isPending, mutateAsync } = useMutation({
    mutationFn: async (picked: File): Promise<ProfileImage> => {
      const { file, dim, blurhash } = await prepareImageForUpload(picked);
      const tags = await upload(file);
      const facts = Object.entries({ dim, blurhash }).filter(([name]) => !tags.some(([key]) => key === name));
      return { url: tags[0]?.[1] ?? '', imeta: buildImetaTag([...tags, ...facts]) };
    },
  });
  return { isPending, upload: mutateAsync };
}

function useOwnServers() {
  const { user } = useContext(CurrentUserContext);
  return {
    ...resolveBlossomServers(useSetting('blossomServerMetadata')),
    requireSigner: (): Signer => {
      if (!user) throw new Error(translate(NOT_LOGGED_IN));
      return user.signer;
    },
  };
}
