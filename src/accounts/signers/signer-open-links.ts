// Links that open the app of a remote signer on phones.
import { isAndroid, isIosDevice, isIos } from '#src/core/config/platform.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

export interface SignerOpenLink {
  readonly href: string;
  readonly label: MessageDescriptor;
}

/** A public host name that resolves to the phone itself, used by signers with their own relay. */
const LOCAL_RELAY_SERVICE = 'local-relay.nostr-relays.example';
const CLAVE_RELAY_HOST = 'relay.clave.example';
const LOCAL_RELAY_HOSTS: ReadonlySet<string> = new Set(['127.0.0.1', 'localhost', LOCAL_RELAY_SERVICE]);

const LABELS = messageDescriptorMap({
  signer: { id: 'signerWithNudge.openSigner', defaultMessage: 'Open signer' },
  clave: { id: 'signerWithNudge.openClave', defaultMessage: 'Open Clave' },
  aegis: { id: 'signerWithNudge.openAegis', defaultMessage: 'Open Aegis' },
});
const CLAVE: SignerOpenLink = { href: 'clave://', label: LABELS.clave };
const AEGIS: SignerOpenLink = { href: 'aegis://', label: LABELS.aegis };

/** The signer's relays reveal which app it is. */
export function signerOpenLinks(relays: readonly string[] = []): readonly SignerOpenLink[] {
  if (isAndroid() || /android/i.test(globalThis.navigator?.userAgent ?? '')) {
    return [{ href: 'nostrsigner:', label: LABELS.signer }];
  }
  if (!isIos() && !isIosDevice()) return [];
  const hosts = relays.map((relay) => parseUrl(relay)?.hostname ?? '');
  if (hosts.some((host) => LOCAL_RELAY_HOSTS.has(host))) return [AEGIS];
  return hosts.includes(CLAVE_RELAY_HOST) ? [CLAVE] : [CLAVE, AEGIS];
}
