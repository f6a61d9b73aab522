import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useOwnSovra } from '#src/personal/sovra/use-own-sovra.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import type { SovraSelf } from './previews.tsx';

/** The signed-in account for previews, and its membership. `you` is used while its name is unknown. */
export function useSelf(you: MessageDescriptor) {
  const { formatMessage } = useAppIntl();
  const { imeta, isLoading, metadata, pubkey, sovra } = useOwnSovra();
  const name = pubkey && metadata ? profileDisplayName(metadata, pubkey) : formatMessage(you);
  const self: SovraSelf = { name, pubkey, metadata, imeta };
  return { self, sovra, isLoading };
}
