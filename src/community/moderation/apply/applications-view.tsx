import { CircleCheck, ClipboardList, Hourglass, Inbox, ShieldAlert, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { baseLanguage } from '#src/i18n/languages.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import {
  type ApplicationTab,
  applicationTab,
  duplicateAnswerGroups,
} from '#src/community/admin/apply/application-queue.ts';
import type { ApplicationQueueEntry, ApplyForm } from '#src/community/admin/apply/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { ApplicationDetail, type ApplicationDetailProps } from './application-detail.tsx';
import { FormUnreachable } from './form-unreachable.tsx';
import { shownAnswer } from './shown-answer.ts';
import { useApplicationQueue } from './use-application-queue.ts';
import { useApplyFormKey, useOwnApplyForm } from './use-own-apply-form.ts';

const MESSAGES = messageDescriptorMap({
  notSetUp: { id: 'apply.queue.notSetUp', defaultMessage: "Applications aren't set up" },
  loadFailed: { id: 'apply.queue.loadFailed', defaultMessage: "Couldn't load the applications" },
  empty: { id: 'apply.queue.empty', defaultMessage: 'No applications' },
  more: { id: 'apply.queue.more', defaultMessage: '{count} more, likely spam' },
});
const APPLICATION_TABS: readonly (readonly [ApplicationTab, LucideIcon, MessageDescriptor])[] = [
  ['new', Inbox, { id: 'apply.queue.new', defaultMessage: 'New' }],
  ['claimed', Hourglass, { id: 'apply.queue.claimed', defaultMessage: 'In review' }],
  ['decided', CircleCheck, { id: 'apply.queue.decided', defaultMessage: 'Decided' }],
  ['spam', ShieldAlert, { id: 'apply.queue.spam', defaultMessage: 'Spam' }],
];
const DAY_SECS = 86_400;

/** The applications, for staff to review. */
export function ApplicationsView() {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const formKey = useApplyFormKey(community);
  const { data: form, isError, isFetching, refetch } = useOwnApplyForm(community, formKey);
  const queue = useApplicationQueue({ community, control, form, formKey });
  const { entries } = queue;
  if (form === null) {
    return <EmptyState icon={<ClipboardList />}>{formatMessage(MESSAGES.notSetUp)}</EmptyState>;
  }
  if (isError && !form) return <FormUnreachable isRetrying={isFetching} onRetry={() => void refetch()} />;
  if (queue.isError && !entries) {
    return <FormUnreachable message={MESSAGES.loadFailed} isRetrying={false} onRetry={() => void queue.refetch()} />;
  }
  if (!form || !entries || !formKey) return <AwaitedPage />;
  return <ApplicationList entries={entries} source={{ community, formKey, form }} />;
}

interface ApplicationListProps {
  readonly entries: readonly ApplicationQueueEntry[];
  readonly source: ApplicationDetailProps['source'];
}

function ApplicationList({ entries, source }: ApplicationListProps) {
  const { formatMessage } = useAppIntl();
  const isWide = useIsDesktop();
  const [tab, setTab] = useState<ApplicationTab>('new');
  const [selectedKey, setSelectedKey] = useState<string>();
  const [showsAll, setShowsAll] = useState(false);
  const { dailyLimit } = source.form.descriptor;

  const ofTab = (id: ApplicationTab) => entries.filter((entry) => applicationTab(entry) === id);
  const inTab = ofTab(tab);
  const isFlood = inTab.filter(({ createdAt }) => createdAt >= nowSeconds() - DAY_SECS).length > dailyLimit;
  const listed = tab === 'new' && isFlood && !showsAll ? inTab.slice(0, dailyLimit) : inTab;
  // Decided applications move to another tab, but stay selected.
  const selected = entries.find((entry) => keyOf(entry) === selectedKey);
  const step = (delta: number) => {
    const next = listed[listed.findIndex((entry) => keyOf(entry) === selectedKey) + delta];
    if (next) setSelectedKey(keyOf(next));
  };
  const changeTab = (next: ApplicationTab) => {
    setTab(next);
    setSelectedKey(undefined);
  };

  const tabs = APPLICATION_TABS.map(([id, Icon, message]) => {
    const { length: count } = ofTab(id);
    const label = formatMessage(message);
    return {
      id,
      icon: <Icon aria-hidden className="size-4" />,
      label: id === 'decided' || count === 0 ? label : `${label} ${count}`,
    };
  });
  const [, TabIcon] = APPLICATION_TABS.find(([id]) => id === tab)!;
  return (
    <div className="flex flex-1 flex-col gap-3">
      <PillTabs tabs={tabs} value={tab} onChange={changeTab} className="-mx-1" />
      {listed.length === 0 && !selected && <EmptyState icon={<TabIcon />}>{formatMessage(MESSAGES.empty)}</EmptyState>}
      <div className="flex flex-1 items-start gap-4 empty:hidden">
        {/* Keeps the details in place when the last application leaves the list. */}
        {(selected ? isWide : listed.length > 0) && (
          <div className={cn('grid min-w-0 grid-cols-1 gap-2', isWide ? 'w-72 flex-none' : 'flex-1')}>
            {listed.length === 0 && <p className="p-2.5 text-muted-foreground">{formatMessage(MESSAGES.empty)}</p>}
            <div className="empty:hidden">
              <RowBlocks items={listed} rowHeight="3.625rem">
                {(entry) => (
                  <li key={keyOf(entry)} className="h-14.5 pb-1">
                    <ApplicationRow
                      entry={entry}
                      form={source.form.descriptor}
                      isActive={entry === selected}
                      onSelect={() => setSelectedKey(keyOf(entry))}
                    />
                  </li>
                )}
              </RowBlocks>
            </div>
            {inTab.length > listed.length && (
              <Button variant="ghost" onClick={() => setShowsAll(true)}>
                {formatMessage(MESSAGES.more, { count: inTab.length - listed.length })}
              </Button>
            )}
          </div>
        )}
        {selected && (
          <ApplicationDetail
            key={keyOf(selected)}
            entry={selected}
            entries={entries}
            sameAnswer={duplicateAnswerGroups(entries).get(selected.applicant) ?? []}
            source={source}
            onBack={isWide ? undefined : () => setSelectedKey(undefined)}
            onStep={step}
          />
        )}
      </div>
    </div>
  );
}

const keyOf = ({ applicant, id }: ApplicationQueueEntry): string => `${applicant}:${id}`;

interface ApplicationRowProps {
  readonly entry: ApplicationQueueEntry;
  readonly form: ApplyForm;
  readonly isActive: boolean;
  readonly onSelect: () => void;
}

function ApplicationRow({ entry, form, isActive, onSelect }: ApplicationRowProps) {
  const { locale } = useAppIntl();
  const { applicant, content, createdAt } = entry;
  const answers = new Map(Object.entries(content.answers));
  const texts = form.questions.map((question) =>
    shownAnswer(question, answers.get(question.id), baseLanguage(locale)).trim(),
  );
  return (
    <button
      type="button"
      aria-current={isActive || undefined}
      className={cn(
        'flex size-full items-center gap-2.5 rounded-sm px-2.5 text-start hover:bg-wash',
        isActive && 'bg-wash-2',
      )}
      onClick={onSelect}
    >
      <PersonAvatar pubkey={applicant} className="size-8 flex-none" />
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className="truncate font-medium">
            <UserName pubkey={applicant} />
          </span>
          <span className="ms-auto flex-none text-xs text-muted-foreground">
            {content.lang.toUpperCase()} <ShortAge since={createdAt} />
          </span>
        </span>
        <span className="block truncate text-sm text-muted-foreground">{texts.find(Boolean)}</span>
      </span>
    </button>
  );
}
