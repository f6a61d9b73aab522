import { CircleDot, Paperclip, Plus } from 'lucide-react';
import { useRef, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { TicketView } from '../model/ticket-view.ts';
import type { ProjectRepository } from '../projects/project-repositories.ts';
import { type NewIssue, normalizeIssueLabels } from './git-templates.ts';
import { LabelChoice } from './label-choice.tsx';
import { useGitUploads } from './use-git-uploads.ts';

const MESSAGES = messageDescriptorMap({
  button: { id: 'newIssueDialog.newIssueButton', defaultMessage: 'New issue' },
  title: { id: 'newIssueDialog.title', defaultMessage: 'New issue' },
  heading: { id: 'newIssueDialog.heading', defaultMessage: 'new issue' },
  repository: { id: 'newIssueDialog.repository', defaultMessage: 'Repository' },
  titlePlaceholder: { id: 'newIssueDialog.titlePlaceholder', defaultMessage: 'Title' },
  bodyPlaceholder: { id: 'newIssueDialog.bodyPlaceholder', defaultMessage: 'Describe the issue (optional)' },
  publicNotice: {
    id: 'newIssueDialog.publicNotice',
    defaultMessage: 'Public: issues are visible outside this community.',
  },
  attachFiles: { id: 'newIssueDialog.attachFiles', defaultMessage: 'Attach files' },
  openIssue: { id: 'newIssueDialog.openIssue', defaultMessage: 'Open issue' },
  opened: { id: 'newIssueDialog.issueOpened', defaultMessage: 'Issue opened' },
  openFailed: { id: 'newIssueDialog.openFailed', defaultMessage: "Couldn't open issue" },
});
/** Limits the suggestions, as issues can have any number of labels. */
const MAX_USED_LABELS = 20;
const DEFAULT_LABELS = ['bug', 'enhancement', 'documentation', 'question'];

export interface NewIssueDialogProps {
  readonly repositories: readonly ProjectRepository[];
  readonly tickets: readonly TicketView[];
  readonly onCreate: (repository: ProjectRepository, issue: NewIssue) => Promise<void>;
}

/** The button for a new issue and its dialog. The text is kept until the issue is published. */
export function NewIssueDialog(props: NewIssueDialogProps) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setOpen] = useState(false);
  const [opened, setOpened] = useState(0);
  return (
    <>
      <Button size="small" icon={<Plus className="size-4" />} onClick={() => setOpen(true)}>
        {formatMessage(MESSAGES.button)}
      </Button>
      <IssueForm
        key={opened}
        {...props}
        isOpen={isOpen}
        onClose={() => setOpen(false)}
        onOpened={() => {
          setOpen(false);
          setOpened(opened + 1);
        }}
      />
    </>
  );
}

interface IssueFormProps extends NewIssueDialogProps {
  readonly isOpen: boolean;
  readonly onClose: () => void;
  /** Called after the issue was published. */
  readonly onOpened: () => void;
}

function IssueForm({ isOpen, onClose, onCreate, onOpened, repositories, tickets }: IssueFormProps) {
  const { formatMessage } = useAppIntl();
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.openFailed));
  const [chosen, setChosen] = useState(repositories[0]?.address.coordinate);
  const [title, setTitle] = useState('');
  const [body, setBody] = useState('');
  const [labels, setLabels] = useState<readonly string[]>([]);
  const [typedLabel, setTypedLabel] = useState<string>();
  const files = useRef<HTMLInputElement>(null);
  const { attach, isUploading, mediaFor } = useGitUploads((url) =>
    setBody((text) => (text.trim() ? `${text.trimEnd()}\n${url}\n` : `${url}\n`)),
  );
  // The selected repository may no longer belong to the community.
  const repository = repositories.find(({ address }) => address.coordinate === chosen) ?? repositories[0];
  const coordinate = repository?.address.coordinate;
  const mayOpen = title.trim() !== '' && !isUploading && !isRunning && repository !== undefined;

  const submit = async () => {
    if (!mayOpen) return;
    const content = body.trim();
    const issue: NewIssue = {
      subject: title.trim(),
      content,
      labels: normalizeIssueLabels([...labels, typedLabel ?? '']),
      media: mediaFor(content),
    };
    if ((await run(() => onCreate(repository, issue))) !== undefined) return;
    toast({ title: formatMessage(MESSAGES.opened) });
    onOpened();
  };

  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && !isRunning && onClose()}>
      <ChromeDialogContent
        keepsTyped
        title={formatMessage(MESSAGES.title)}
        // Escape first cancels the label being typed.
        onEscapeKeyDown={(event) => typedLabel !== undefined && event.preventDefault()}
      >
        <ChromeDialogHeader
          icon={<CircleDot />}
          title={formatMessage(MESSAGES.heading)}
          description={formatMessage(MESSAGES.publicNotice)}
        />
        <form
          className="grid grid-cols-1 gap-3"
          onSubmit={(event) => {
            event.preventDefault();
            void submit();
          }}
        >
          {repositories.length > 1 && (
            <Select value={coordinate ?? ''} onValueChange={setChosen} disabled={isRunning}>
              <SelectTrigger aria-label={formatMessage(MESSAGES.repository)}>
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {repositories.map(({ address, name }) => (
                  <SelectItem key={address.coordinate} value={address.coordinate}>
                    {name}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
          <Input
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog was opened to write
            autoFocus
            value={title}
            autoComplete="off"
            aria-label={formatMessage(MESSAGES.titlePlaceholder)}
            placeholder={formatMessage(MESSAGES.titlePlaceholder)}
            readOnly={isRunning}
            onChange={(event) => setTitle(event.currentTarget.value)}
          />
          <Textarea
            rows={5}
            value={body}
            aria-label={formatMessage(MESSAGES.bodyPlaceholder)}
            placeholder={formatMessage(MESSAGES.bodyPlaceholder)}
            readOnly={isRunning}
            onChange={(event) => setBody(event.currentTarget.value)}
          />
          <LabelChoice
            suggestions={labelSuggestions(tickets.filter((view) => view.repository.coordinate === coordinate))}
            labels={labels}
            onChange={setLabels}
            typed={typedLabel}
            onType={setTypedLabel}
            disabled={isRunning}
          />
          {error && <ErrorLine>{error}</ErrorLine>}
          <div className="flex items-center justify-between gap-2">
            <IconButton
              label={formatMessage(MESSAGES.attachFiles)}
              disabled={isUploading || isRunning}
              onClick={() => files.current?.click()}
            >
              {isUploading ? <Spinner className="size-4" /> : <Paperclip />}
            </IconButton>
            <input
              ref={files}
              type="file"
              multiple
              hidden
              onChange={({ currentTarget }) => {
                void attach([...(currentTarget.files ?? [])]);
                currentTarget.value = '';
              }}
            />
            <Button type="submit" variant="primary" busy={isRunning} disabled={!isRunning && !mayOpen}>
              {formatMessage(MESSAGES.openIssue)}
            </Button>
          </div>
        </form>
      </ChromeDialogContent>
    </Dialog>
  );
}

/** The repository's most frequent labels first, then general ones. */
function labelSuggestions(tickets: readonly TicketView[]): readonly string[] {
  const counts = new Map<string, number>();
  for (const label of tickets.flatMap(({ ticket }) => ticket.labels)) counts.set(label, (counts.get(label) ?? 0) + 1);
  const used = [...counts]
    .toSorted(([a, more], [b, fewer]) => fewer - more || (a < b ? -1 : 1))
    .slice(0, MAX_USED_LABELS)
    .map(([label]) => label);
  return [...used, ...DEFAULT_LABELS.filter((label) => !used.includes(label))];
}
