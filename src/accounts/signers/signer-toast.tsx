// The notice that a signature needs the user's approval in another app or on another device.
import { createElement, useEffect, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button, buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { signerOpenLinks, type SignerOpenLink } from './signer-open-links.ts';

const APPROVE = messageDescriptorMap({
  profile: { id: 'signerWithNudge.approve.profile', defaultMessage: 'Approve profile update' },
  post: { id: 'signerWithNudge.approve.post', defaultMessage: 'Approve post' },
  contacts: { id: 'signerWithNudge.approve.contacts', defaultMessage: 'Approve contact list update' },
  reaction: { id: 'signerWithNudge.approve.reaction', defaultMessage: 'Approve reaction' },
  message: { id: 'signerWithNudge.approve.message', defaultMessage: 'Approve message' },
  directMessage: { id: 'signerWithNudge.approve.directMessage', defaultMessage: 'Approve direct message' },
  zapRequest: { id: 'signerWithNudge.approve.zapRequest', defaultMessage: 'Approve zap request' },
  zap: { id: 'signerWithNudge.approve.zap', defaultMessage: 'Approve zap' },
  serverList: { id: 'signerWithNudge.approve.serverList', defaultMessage: 'Approve server list update' },
  communityActivity: { id: 'signerWithNudge.approve.communityActivity', defaultMessage: 'Approve community activity' },
  communityUpdate: { id: 'signerWithNudge.approve.communityUpdate', defaultMessage: 'Approve community update' },
  communityMembership: {
    id: 'signerWithNudge.approve.communityMembership',
    defaultMessage: 'Approve community membership',
  },
  uploadAuth: { id: 'signerWithNudge.approve.uploadAuth', defaultMessage: 'Approve file upload auth' },
  appSettings: { id: 'signerWithNudge.approve.appSettings', defaultMessage: 'Approve app settings' },
  signing: { id: 'signerWithNudge.approve.signing', defaultMessage: 'Approve signing' },
});

/** By event kind. */
export const SIGNER_APPROVAL_TITLES: Readonly<Record<number, MessageDescriptor>> = {
  0: APPROVE.profile,
  1: APPROVE.post,
  3: APPROVE.contacts,
  7: APPROVE.reaction,
  9: APPROVE.message,
  13: APPROVE.directMessage,
  1_059: APPROVE.directMessage,
  9_734: APPROVE.zapRequest,
  9_735: APPROVE.zap,
  10_009: APPROVE.serverList,
  20_013: APPROVE.communityActivity,
  20_014: APPROVE.communityUpdate,
  24_242: APPROVE.uploadAuth,
  30_078: APPROVE.appSettings,
  33_302: APPROVE.communityMembership,
};

const MESSAGES = messageDescriptorMap({
  remoteWaiting: {
    id: 'signerWithNudge.remoteWaiting',
    defaultMessage:
      "Your signer hasn't answered yet. Open it to approve the request, or to wake it if it signs automatically.",
  },
  approveInSigner: {
    id: 'signerWithNudge.approveInSigner',
    defaultMessage: 'Approve the request in your signer.',
  },
  relayUnreachable: { id: 'signerWithNudge.relayUnreachable', defaultMessage: 'Signer relay unreachable' },
  checkConnection: {
    id: 'signerWithNudge.checkConnection',
    defaultMessage: 'Check your connection and try again.',
  },
  approved: { id: 'signerWithNudge.approved.signing', defaultMessage: 'Signing approved' },
  waiting: { id: 'signerToastContent.waiting', defaultMessage: 'Waiting for signer…' },
});

const CONFIRMATION_MS = 1_500;

export const signerApprovalTitle = (kind?: number): string =>
  translate((kind === undefined ? undefined : SIGNER_APPROVAL_TITLES[kind]) ?? APPROVE.signing);

export interface SignerToastOptions {
  /** The kind of the event to be signed; absent for other requests. */
  readonly kind?: number;
  /** Whether the signer runs elsewhere and is reached over relays. */
  readonly remote: boolean;
  readonly reachable: boolean;
  readonly signerRelays?: readonly string[];
  readonly durationMs: number;
  readonly onCancel: () => void;
  /** Called when the notice is gone, for example because the user has closed it. */
  readonly onGone: () => void;
}

export interface SignerToast {
  dismiss(): void;
  /** Shows that the signer has approved, then disappears. */
  confirm(): void;
}

export function showSignerToast(options: SignerToastOptions): SignerToast {
  const { kind, remote, reachable, signerRelays, durationMs, onCancel, onGone } = options;
  const waiting = remote ? MESSAGES.remoteWaiting : MESSAGES.approveInSigner;
  const shown = toast({
    title: reachable ? signerApprovalTitle(kind) : translate(MESSAGES.relayUnreachable),
    description: createElement(SignerToastContent, {
      description: translate(reachable ? waiting : MESSAGES.checkConnection),
      links: remote && reachable ? signerOpenLinks(signerRelays) : [],
      onCancel: () => {
        shown.dismiss();
        onCancel();
      },
      onGone,
    }),
    duration: durationMs,
  });
  return {
    dismiss: () => shown.dismiss(),
    confirm() {
      const title = translate(MESSAGES.approved);
      shown.update({ title, description: undefined, variant: 'success', duration: CONFIRMATION_MS });
      setTimeout(() => shown.dismiss(), CONFIRMATION_MS);
    },
  };
}

interface SignerToastContentProps {
  readonly description: string;
  readonly links: readonly SignerOpenLink[];
  readonly onCancel: () => void;
  readonly onGone: () => void;
}

function SignerToastContent({ description, links, onCancel, onGone }: SignerToastContentProps) {
  const { formatMessage } = useAppIntl();
  const [opened, setOpened] = useState(false);
  useEffect(() => onGone, [onGone]);
  return (
    <>
      <p className="text-sm">{description}</p>
      <div className="mt-1 flex flex-wrap items-center gap-2">
        {opened ? (
          <>
            <Spinner className="size-4" />
            <span className="text-sm">{formatMessage(MESSAGES.waiting)}</span>
            <Button variant="ghost" size="small" onClick={onCancel}>
              {formatMessage(COMMON_MESSAGES.cancel)}
            </Button>
          </>
        ) : (
          <>
            {links.map(({ href, label }) => (
              <a key={href} href={href} className={buttonClass({ size: 'small' })} onClick={() => setOpened(true)}>
                {formatMessage(label)}
              </a>
            ))}
            <button type="button" className="min-h-11 text-sm underline" onClick={onCancel}>
              {formatMessage(COMMON_MESSAGES.skip)}
            </button>
          </>
        )}
      </div>
    </>
  );
}
