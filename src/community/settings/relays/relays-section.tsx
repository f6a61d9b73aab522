import { bytesToHex } from '@noble/hashes/utils.js';
import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFocusWhenBack } from '#src/shell/ui/focus/use-focus-when-back.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { RelayListEditor } from '#src/shell/ui/relays/relay-list-editor.tsx';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { ProgressStatusBar } from '#src/shell/ui/status/progress-status-bar.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useIsMounted } from '#src/shell/ui/use-is-mounted.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { relaysWithFewEntries } from '#src/community/sync/control/planes/plane-floors.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { MirrorProgress } from './mirror-community.ts';
import { FewRefusedError, moveCommunity, withoutScheme } from './move-community.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'communitySettingsView.relays.title', defaultMessage: 'Relays' },
  edit: { id: 'communitySettingsView.relays.edit', defaultMessage: 'Edit relays' },
  save: { id: 'communitySettingsView.relays.save', defaultMessage: 'Save relays' },
  max: {
    id: 'communitySettingsView.relays.max',
    defaultMessage: 'Up to {max} relays; past that, clients trim the list.',
  },
  needOne: { id: 'communitySettingsView.relays.needOne', defaultMessage: 'A community needs at least one relay.' },
  confirmMove: {
    id: 'communitySettingsView.relays.confirmMove',
    defaultMessage:
      'This replaces every current relay at once. Keep the old ones running for some weeks: members who are away find the new ones there, and so does whoever has an older invite link. {hidden, plural, =0 {} one {# private channel that you can’t read stays behind.} other {# private channels that you can’t read stay behind.}}',
  },
  moveWithoutFew: {
    id: 'communitySettingsView.relays.moveWithoutFew',
    defaultMessage: 'Move without them?',
  },
  replaceAll: { id: 'communitySettingsView.relays.replaceAll', defaultMessage: 'Replace every relay' },
  gathering: {
    id: 'communitySettingsView.relays.gathering',
    defaultMessage: 'Gathering community history… {count} events',
  },
  copying: {
    id: 'communitySettingsView.relays.copying',
    defaultMessage: 'Copying history to {relay}… {done}/{total}',
  },
  publishing: {
    id: 'communitySettingsView.relays.publishing',
    defaultMessage: 'Publishing the new relay list…',
  },
  stayOpen: {
    id: 'communitySettingsView.relays.stayOpen',
    defaultMessage: 'You can leave the settings, but keep this tab open until it is done.',
  },
  incomplete: { id: 'communitySettingsView.relays.incompleteRelay', defaultMessage: 'Incomplete' },
  incompleteHint: {
    id: 'communitySettingsView.relays.incompleteHint',
    defaultMessage:
      "An incomplete relay lacks some of the community's channels, roles or bans. To send it what it lacks, edit the relays and save them, even without a change.",
  },
  updated: { id: 'communitySettingsView.relays.updated', defaultMessage: 'Relays updated' },
  failed: { id: 'communitySettingsView.relays.failed', defaultMessage: "Couldn't update relays." },
});
const MAX_RELAYS = 5;

/** A move can take long and continues while the pane is closed. */
const moveKey = (communityId: string) => ['tavrine', 'move', communityId] as const;
const incompleteKey = (communityId: string) => ['tavrine', 'incomplete-relays', communityId] as const;

/** The community's relays, with a form to move it to others. */
export function RelaysSection() {
  const { formatMessage } = useAppIntl();
  const { can, community, communityId, control, isDissolved } = useCommunityPage();
  const queryClient = useQueryClient();
  const { data: progress } = useQuery<MirrorProgress | null>({ queryKey: moveKey(communityId), queryFn: skipToken });
  const { data: incomplete = [] } = useQuery({
    queryKey: incompleteKey(communityId),
    queryFn: community && can.manageMetadata ? () => relaysWithFewEntries(community) : skipToken,
  });
  const { mutateAsync: move } = useCommunityChange(community, moveCommunity);
  const [edited, setEdited] = useState<readonly string[]>();
  const [error, setError] = useState<string>();
  const [ask, question] = useQuestion();
  const isMounted = useIsMounted();
  const chosen = control?.metadata?.relays ?? [];
  const shown: readonly string[] = chosen.length > 0 ? chosen : (community?.relays ?? []);
  const isMoving = Boolean(progress);
  const editButton = useFocusWhenBack(edited !== undefined || isMoving);
  if (shown.length === 0 && !can.manageMetadata) return null;

  const setProgress = (next: MirrorProgress | null) => queryClient.setQueryData(moveKey(communityId), next);
  const save = async () => {
    if (!edited || isMoving) return;
    setError(undefined);
    if (edited.length === 0) {
      setError(formatMessage(MESSAGES.needOne));
      return;
    }
    const isReplaced = shown.length > 0 && !edited.some((url) => shown.includes(url));
    const warning = {
      title: formatMessage(MESSAGES.replaceAll),
      description: formatMessage(MESSAGES.confirmMove, { hidden: countHiddenChannels(community, control) }).trim(),
      confirmLabel: formatMessage(COMMON_MESSAGES.continue),
    };
    if (isReplaced && !(await ask(warning))) return;
    await moveTo(edited as readonly RelayUrl[]);
  };
  const moveTo = async (relays: readonly RelayUrl[], isWithoutFew = false): Promise<void> => {
    setProgress({ phase: 'fetch', relay: '', done: 0, total: 0 });
    let fewRefused: FewRefusedError | undefined;
    try {
      const refusals = await move({ relays, isWithoutFew, onProgress: setProgress });
      toast({
        title: formatMessage(MESSAGES.updated),
        ...(refusals && { description: refusals, variant: 'destructive' }),
      });
      setEdited(undefined);
    } catch (cause) {
      const failed = formatMessage(MESSAGES.failed);
      setError(reasonOr(cause, failed));
      if (cause instanceof FewRefusedError) fewRefused = cause;
      if (!isMounted()) toastFailure(failed, cause);
    } finally {
      setProgress(null);
      void queryClient.invalidateQueries({ queryKey: incompleteKey(communityId) });
    }
    if (!fewRefused || !isMounted()) return;
    const question = {
      title: formatMessage(MESSAGES.moveWithoutFew),
      description: fewRefused.message,
      confirmLabel: formatMessage(COMMON_MESSAGES.continue),
    };
    if (!(await ask(question))) return;
    setError(undefined);
    await moveTo(relays, true);
  };

  return (
    <section tabIndex={-1} aria-label={formatMessage(MESSAGES.title)} className="grid grid-cols-1 gap-3">
      <div className="flex items-center justify-between">
        <h2 className="font-semibold">{formatMessage(MESSAGES.title)}</h2>
        {can.manageMetadata && !isDissolved && !edited && !isMoving && (
          <IconButton
            ref={editButton}
            label={formatMessage(MESSAGES.edit)}
            onClick={({ currentTarget }) => {
              // The button disappears, so the section takes the focus.
              currentTarget.closest('section')?.focus({ preventScroll: true });
              setEdited(shown);
            }}
          >
            <Pencil />
          </IconButton>
        )}
      </div>
      <div className="settings-panel">
        <RelayListEditor
          relays={edited ?? shown}
          readOnly={!edited}
          disabled={isMoving}
          onChange={setEdited}
          noteOf={(url) => incomplete.some((each) => each === url) && <Pill>{formatMessage(MESSAGES.incomplete)}</Pill>}
          min={1}
          max={MAX_RELAYS}
          maxText={formatMessage(MESSAGES.max, { max: MAX_RELAYS })}
        />
      </div>
      {incomplete.length > 0 && !isMoving && (
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.incompleteHint)}</p>
      )}
      {error && <Alert variant="destructive">{error}</Alert>}
      {progress && <MoveProgress {...progress} />}
      {edited && (
        <div className="flex justify-end gap-2">
          <Button variant="ghost" disabled={isMoving} onClick={() => setEdited(undefined)}>
            {formatMessage(COMMON_MESSAGES.cancel)}
          </Button>
          <Button variant="primary" busy={isMoving} disabled={edited.length === 0} onClick={() => void save()}>
            {formatMessage(MESSAGES.save)}
          </Button>
        </div>
      )}
      {question}
    </section>
  );
}

/** Private channels that this account can't read. */
function countHiddenChannels(community: Community | undefined, control: ControlState | undefined): number {
  const held = new Set(community?.privateChannels.map(({ id }) => bytesToHex(id)));
  const channels = [...(control?.channels.values() ?? [])];
  return channels.filter(({ channelIdHex, deleted, isPrivate }) => isPrivate && !deleted && !held.has(channelIdHex))
    .length;
}

function MoveProgress({ done, phase, relay, total }: MirrorProgress) {
  const { formatMessage } = useAppIntl();
  const label = {
    fetch: () => formatMessage(MESSAGES.gathering, { count: done }),
    publish: () => formatMessage(MESSAGES.copying, { relay: withoutScheme(relay), done, total }),
    edition: () => formatMessage(MESSAGES.publishing),
  }[phase]();
  return (
    <>
      <ProgressStatusBar label={label} {...(phase === 'publish' && { done, total })} />
      <p className="text-center text-sm text-muted-foreground">{formatMessage(MESSAGES.stayOpen)}</p>
    </>
  );
}
