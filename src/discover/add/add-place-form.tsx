import { useQuery } from '@tanstack/react-query';
import { ClipboardPaste } from 'lucide-react';
import { useId, useState, type FormEvent, type ReactNode } from 'react';
import { useUserGroupList, useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { HAS_GROUP_PAGES, isConfiguredCommunity } from '#src/core/config/build-config.ts';
import { encodeRelayForRoute, normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { readClipboardText } from '#src/core/media/clipboard.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link, useNavigate } from '#src/shell/routes/router.tsx';
import { Button, buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { groupRoutePath } from '#src/chat/render/text/links/group-address.ts';
import { InviteNotFoundError, UnvouchedRootError } from '#src/community/admin/join/join-errors.ts';
import { useCreateAndJoin } from '#src/community/admin/join/use-create-and-join.ts';
import { inviteUrlToPath } from '#src/community/admin/listings/listing-events.ts';
import { claimVelkInvite, type PolicyAnswer, type VelkJoinPolicy } from '#src/groups/model/velk-invites.ts';
import { useDebouncedValue } from '#src/chat/composer/complete/use-debounced-value.ts';
import { AddPreviewCard } from './add-preview-card.tsx';
import { loadAddPreview, type AddPreview } from './add-preview.ts';
import { addTargetKey, detectAddTarget, type AddTarget } from './detect-add-target.ts';

const MESSAGES = messageDescriptorMap({
  placeholder: { id: 'addDialog.inputPlaceholder', defaultMessage: 'Paste invite or server URL' },
  label: { id: 'addDialog.inputLabel', defaultMessage: 'Invite link, invite code, or server URL' },
  paste: { id: 'addDialog.pasteFromClipboard', defaultMessage: 'Paste from clipboard' },
  pasteHint: {
    id: 'addDialog.pasteHint',
    defaultMessage: 'Paste a Tavrine invite link, a bare invite code, or a server relay URL. We detect which it is.',
  },
  pasteFailed: { id: 'addDialog.pasteFailed', defaultMessage: 'Paste failed' },
  pasteFailedDescription: {
    id: 'addDialog.pasteFailedDescription',
    defaultMessage: "Couldn't read the clipboard. Paste manually instead.",
  },
  reachingServer: { id: 'addDialog.reachingServer', defaultMessage: 'Reaching server...' },
  loadingInvite: { id: 'addDialog.loadingInvite', defaultMessage: 'Loading invite...' },
  alreadyInList: { id: 'addDialog.alreadyInList', defaultMessage: 'That server is already in your list.' },
  inviteLoadFailed: { id: 'addDialog.inviteLoadFailed', defaultMessage: "Couldn't load that invite." },
  acceptTerms: {
    id: 'addDialog.acceptTerms',
    defaultMessage:
      "I accept this server's {hasTerms, select, true {<terms>Terms of Service</terms>} other {terms}}{hasPrivacy, select, true { and <privacy>Privacy Policy</privacy>} other {}}.",
  },
  confirmAge: {
    id: 'addDialog.confirmAge',
    defaultMessage: "I confirm I meet this server's minimum age requirement.",
  },
  adding: { id: 'addDialog.adding', defaultMessage: 'Adding...' },
  joining: { id: 'addDialog.joining', defaultMessage: 'Joining...' },
  addServer: { id: 'addDialog.addServer', defaultMessage: 'Add server' },
  openChannel: { id: 'addDialog.openChannel', defaultMessage: 'Open channel' },
  signInToJoin: { id: 'addDialog.signInToJoin', defaultMessage: 'Sign in to join' },
  join: { id: 'addDialog.join', defaultMessage: 'Join' },
  signInVelk: {
    id: 'addDialog.signInVelk',
    defaultMessage: 'Sign in first. A Velk invite is claimed with your key.',
  },
  joined: { id: 'addDialog.joined', defaultMessage: 'Joined' },
  communityJoined: { id: 'addDialog.communityJoined', defaultMessage: 'Encrypted community joined' },
  serverAdded: { id: 'addDialog.serverAdded', defaultMessage: 'Server added' },
  openInvite: { id: 'inviteEmbed.open', defaultMessage: 'Open' },
  signInServerList: {
    id: 'addDialog.signInServerList',
    defaultMessage: 'Sign in first. Your server list is stored on your Nostr account.',
  },
  noGroups: { id: 'addDialog.noGroups', defaultMessage: 'This site shows no groups.' },
  genericError: { id: 'addDialog.genericError', defaultMessage: 'Something went wrong.' },
});

/** Waits until the user has finished typing, so that no server is asked about an incomplete address. */
const SETTLE_MS = 400;

interface AddPlaceFormProps {
  readonly id: string;
  /** Initial text of the field. */
  readonly link: string;
  readonly onDone: () => void;
}

/** One field for all kinds of invites and addresses. Shows what it has recognised before it does anything. */
export function AddPlaceForm({ id, link, onDone }: AddPlaceFormProps) {
  const { formatMessage } = useAppIntl();
  const [text, setText] = useState(link);
  const target = detectAddTarget(text);
  const settled = detectAddTarget(useDebouncedValue(text, SETTLE_MS));
  const key = target && addTargetKey(target);
  const isHidden = !HAS_GROUP_PAGES && target !== undefined && target.kind !== 'community';
  const paste = async () => {
    try {
      const pasted = (await readClipboardText()).trim();
      if (pasted) setText(pasted);
    } catch {
      toast({
        title: formatMessage(MESSAGES.pasteFailed),
        description: formatMessage(MESSAGES.pasteFailedDescription),
        variant: 'destructive',
      });
    }
  };
  return (
    <div id={id} className="grid gap-3">
      <div className="flex items-center gap-1.5">
        <Input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- it was opened to type in it
          autoFocus
          value={text}
          placeholder={formatMessage(MESSAGES.placeholder)}
          aria-label={formatMessage(MESSAGES.label)}
          autoComplete="off"
          autoCapitalize="none"
          autoCorrect="off"
          spellCheck={false}
          form={`${id}-form`}
          className="min-w-0 flex-1"
          onChange={(event) => setText(event.currentTarget.value)}
        />
        <IconButton
          label={formatMessage(MESSAGES.paste)}
          data-tip={formatMessage(MESSAGES.pasteHint)}
          onClick={() => void paste()}
        >
          <ClipboardPaste />
        </IconButton>
      </div>
      {isHidden && <ErrorLine>{formatMessage(MESSAGES.noGroups)}</ErrorLine>}
      {target && !isHidden && (
        <FoundPlace
          key={key}
          {...{ target, text, onDone }}
          isSettled={settled !== undefined && addTargetKey(settled) === key}
          formId={`${id}-form`}
        />
      )}
    </div>
  );
}

interface FoundPlaceProps {
  readonly target: AddTarget;
  /** The text that `target` was read from. */
  readonly text: string;
  readonly isSettled: boolean;
  /** Pressing Enter in the field submits this form. */
  readonly formId: string;
  readonly onDone: () => void;
}

function FoundPlace({ target, text, isSettled, formId, onDone }: FoundPlaceProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { preview: previewInvite } = useCreateAndJoin();
  const add = useAddPlace(text, onDone);
  const { error: addError, isRunning, run } = useRun(formatMessage(MESSAGES.genericError));
  const [hasAccepted, setAccepted] = useState(false);
  const [isOldEnough, setOldEnough] = useState(false);
  const isListed = useIsListedServer(target.kind === 'relay' ? target.relay : undefined);
  const { data, error, isFetching } = useQuery({
    queryKey: ['add-preview', addTargetKey(target)],
    queryFn: ({ signal }) => loadAddPreview(target, (invite) => previewInvite({ invite, isTrusted: false }), signal),
    enabled: isSettled && !isListed,
    networkMode: 'always',
    retry: false,
    staleTime: Infinity,
    gcTime: 0,
  });
  if (isListed) return <ErrorLine>{formatMessage(MESSAGES.alreadyInList)}</ErrorLine>;
  if (error) {
    return (
      <>
        <ErrorLine>{error.message || formatMessage(MESSAGES.inviteLoadFailed)}</ErrorLine>
        {error instanceof InviteNotFoundError && (
          // Some relays show the invite only to users they know. The invite's own page can look there too.
          <Link to={inviteUrlToPath(text)} className={buttonClass()} onClick={onDone}>
            {formatMessage(MESSAGES.openInvite)}
          </Link>
        )}
      </>
    );
  }
  if (!data || isFetching) {
    return (
      <p role="status" className="flex items-center gap-2 text-sm text-muted-foreground">
        <Spinner className="size-4" />
        {formatMessage(target.kind === 'relay' ? MESSAGES.reachingServer : MESSAGES.loadingInvite)}
      </p>
    );
  }
  const policy = data.kind === 'workspace' ? data.policy : undefined;
  const isAgreed = !policy || (hasAccepted && (isOldEnough || !policy.ageAttestationRequired));
  const isSignInMissing = data.kind === 'workspace' && !user;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!isRunning && isAgreed && !isSignInMissing) void run(() => add(data, { policy, ageConfirmed: isOldEnough }));
  };
  const label = () => {
    if (isRunning) return data.kind === 'relay' ? MESSAGES.adding : MESSAGES.joining;
    if (data.kind === 'relay') return MESSAGES.addServer;
    if (data.kind === 'group') return MESSAGES.openChannel;
    return isSignInMissing ? MESSAGES.signInToJoin : MESSAGES.join;
  };
  return (
    <form id={formId} className="grid gap-3" onSubmit={submit}>
      <AddPreviewCard preview={data} />
      {policy && data.kind === 'workspace' && (
        <PolicyAnswers
          {...{ policy, hasAccepted, isOldEnough }}
          origin={data.invite.origin}
          onAccept={setAccepted}
          onConfirmAge={setOldEnough}
        />
      )}
      {isSignInMissing && <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.signInVelk)}</p>}
      {addError && <ErrorLine>{addError}</ErrorLine>}
      <Button type="submit" variant="primary" busy={isRunning} disabled={!isAgreed || isSignInMissing}>
        {formatMessage(label())}
      </Button>
    </form>
  );
}

interface PolicyAnswersProps {
  readonly policy: VelkJoinPolicy;
  readonly origin: string;
  readonly hasAccepted: boolean;
  readonly isOldEnough: boolean;
  readonly onAccept: (isOn: boolean) => void;
  readonly onConfirmAge: (isOn: boolean) => void;
}

function PolicyAnswers({ policy, origin, hasAccepted, isOldEnough, onAccept, onConfirmAge }: PolicyAnswersProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const document = (name: string) => (parts: ReactNode) => (
    <a href={`${origin}/api/join-policy/${name}`} target="_blank" rel="noopener noreferrer" className="underline">
      {parts}
    </a>
  );
  return (
    <div className="grid gap-2 text-sm">
      <div className="flex gap-2.5">
        <Checkbox
          id={id}
          className="mt-0.5"
          checked={hasAccepted}
          onCheckedChange={(isOn) => onAccept(isOn === true)}
        />
        <label htmlFor={id}>
          <AppMessage
            {...MESSAGES.acceptTerms}
            values={{
              hasTerms: String(Boolean(policy.termsMarkdown)),
              hasPrivacy: String(Boolean(policy.privacyMarkdown)),
              terms: document('terms'),
              privacy: document('privacy'),
            }}
          />
        </label>
      </div>
      {policy.ageAttestationRequired && (
        <label className="flex gap-2.5">
          <Checkbox className="mt-0.5" checked={isOldEnough} onCheckedChange={(isOn) => onConfirmAge(isOn === true)} />
          <span>{formatMessage(MESSAGES.confirmAge)}</span>
        </label>
      )}
    </div>
  );
}

function useIsListedServer(relay: RelayUrl | undefined): boolean {
  const servers = useUserGroupList().data?.servers ?? [];
  return relay !== undefined && servers.some((server) => normalizeRelayUrl(server) === relay);
}

/** Opens the place, or adds it to the account's places. Rejects with a translated message. */
function useAddPlace(text: string, onDone: () => void) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const navigate = useNavigate();
  const { mutateAsync: changeServers } = useUserGroupListMutation();
  const { join } = useCreateAndJoin();
  return async (place: AddPreview, answer: PolicyAnswer): Promise<void> => {
    switch (place.kind) {
      case 'group':
        onDone();
        return navigate(groupRoutePath(place.group));
      case 'relay':
        if (!user) throw new Error(formatMessage(MESSAGES.signInServerList));
        await changeServers({ type: 'add-server', url: place.relay });
        toast({ title: formatMessage(MESSAGES.serverAdded), description: place.name || place.relay });
        return onDone();
      case 'workspace': {
        if (!user) throw new Error(formatMessage(MESSAGES.signInVelk));
        const { relayUrl } = place.invite;
        await claimVelkInvite(user.signer, place.invite, answer);
        await changeServers({ type: 'add-server', url: relayUrl });
        onDone();
        toast({ title: formatMessage(MESSAGES.joined), description: place.name || relayUrl });
        return navigate(`/s/${encodeRelayForRoute(relayUrl)}`);
      }
      case 'community': {
        // This deployment shows a single community, so users can't join others here.
        const { communityId, name } = place.preview;
        const isOwn = isConfiguredCommunity(communityId);
        try {
          if (isOwn) await join({ invite: place.invite });
        } catch (error) {
          if (!(error instanceof UnvouchedRootError)) throw error;
          // The invite's own page asks whether the user trusts its creator.
          onDone();
          return navigate(inviteUrlToPath(text));
        }
        onDone();
        if (isOwn) toast({ title: formatMessage(MESSAGES.communityJoined), description: name });
        return navigate(`/c/${encodeURIComponent(communityId)}`);
      }
    }
  };
}
