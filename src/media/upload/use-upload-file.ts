import { useContext } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { resolveBlossomServers } from '#src/core/media/media-servers.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { BlossomUploadTags } from './blossom-reply.ts';
import { preflightMediaServers, type UploadDescriptor, type UploadRefusal } from './refusals.ts';
import { uploadToBlossom, type BlossomUploadOptions } from './upload-to-blossom.ts';

const NOT_LOGGED_IN = messageDescriptor({
  id: 'useUploadFile.notLoggedIn',
  defaultMessage: 'Must be logged in to upload files',
});

export interface MediaUploads {
  readonly upload: (file: File, options?: Omit<BlossomUploadOptions, 'preferred'>) => Promise<BlossomUploadTags>;
  /** Why no server of the account would take such a file. */
  readonly preflight: (descriptor: UploadDescriptor, signal?: AbortSignal) => Promise<UploadRefusal | undefined>;
}

/** The way to the account's media servers. */
export function useMediaUploads(): MediaUploads {
  const { user } = useContext(CurrentUserContext);
  const { servers, preferred } = resolveBlossomServers(useSetting('blossomServerMetadata'));
  return {
    upload: async (file, options) => {
      if (!user) throw new Error(translate(NOT_LOGGED_IN));
      return uploadToBlossom(file, servers, user.signer, { ...options, preferred });
    },
    preflight: (descriptor, signal) => preflightMediaServers(servers, descriptor, signal),
  };
}
