import { isPayableUri } from '#src/accounts/lists/payments/payable-uri.ts';
import { OutsideLink } from '../links/plain-link.tsx';
import { shownAddress } from '../links/shown-address.ts';

/** Opens the user's wallet. A URI that can't be paid remains text. */
export const PaymentLink = ({ url }: { readonly url: string }) =>
  isPayableUri(url) ? <OutsideLink href={url}>{shownAddress(url)}</OutsideLink> : url;
