import { FileDiff } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { letKeysScroll } from '#src/chat/render/content/let-keys-scroll.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { diffLinesOf, diffToneOf, type DiffTone } from './diff-lines.ts';
import { AuthoredRowFrame, NamedPerson, RowAge } from './row-frame.tsx';
import { shorten } from './system-event.ts';

const MESSAGES = messageDescriptorMap({
  showMore: { id: 'velkRows.showMoreLines', defaultMessage: '{count, plural, other {Show # more lines}}' },
  truncated: { id: 'velkRows.diffTruncated', defaultMessage: 'diff truncated by the relay' },
});
const FIRST_LINES = 16;
/** Each line is an element, so longer diffs are shown in steps. */
const MORE_LINES = 2_000;
const MAX_LINE_CHARS = 1_000;
const MAX_FIELD_CHARS = 200;
const MAX_DESCRIPTION_CHARS = 2_000;
const COMMIT_CHARS = 8;

const CLASSES: Readonly<Record<DiffTone, string>> = {
  added: 'hljs-addition',
  removed: 'hljs-deletion text-muted-foreground no-underline',
  hunk: 'hljs-meta',
};

const classOf = (line: string): string | undefined => {
  const tone = diffToneOf(line);
  return tone && CLASSES[tone];
};

/** A diff that was posted in the channel. */
export function VelkGitRow({ event }: { readonly event: TimelineMessage }) {
  const { content, created_at: createdAt, pubkey, tags } = event;
  const field = (name: string) => shorten(tagValue(tags, name) ?? '', MAX_FIELD_CHARS);
  const [file, commit, repo] = [field('file'), field('commit').slice(0, COMMIT_CHARS), field('repo')];
  const description = tagValue(tags, 'description')?.trim().slice(0, MAX_DESCRIPTION_CHARS);
  return (
    <AuthoredRowFrame
      icon={<FileDiff />}
      title={
        <p className="flex flex-wrap items-baseline gap-x-2 text-sm text-muted-foreground">
          <span className="text-base [&>*]:font-semibold">
            <NamedPerson pubkey={pubkey} />
          </span>
          {file && <code className="wrap-anywhere text-foreground">{file}</code>}
          {commit && <code>{commit}</code>}
          {repo && <span className="max-w-48 truncate">{repo}</span>}
          <RowAge since={createdAt} />
        </p>
      }
    >
      {description && (
        <p dir="auto" className="max-w-176 wrap-anywhere whitespace-pre-wrap">
          {description}
        </p>
      )}
      <Diff text={content} isTruncated={tagValue(tags, 'truncated') === 'true'} />
    </AuthoredRowFrame>
  );
}

interface DiffProps {
  readonly text: string;
  /** Whether the server has only kept the beginning. */
  readonly isTruncated: boolean;
}

function Diff({ isTruncated, text }: DiffProps) {
  const { formatMessage } = useAppIntl();
  const [limit, setLimit] = useState(FIRST_LINES);
  const lines = diffLinesOf(text);
  const hidden = lines.length - limit;
  return (
    <>
      <pre
        ref={letKeysScroll}
        dir="ltr"
        className="hljs max-w-176 overflow-x-auto rounded-md border border-line bg-wash py-2 font-mono text-sm/5 whitespace-pre [tab-size:4]"
      >
        <code className="block w-max min-w-full">
          {lines.slice(0, limit).map((line, index) => (
            <span key={index} className={cn('block px-3', classOf(line))}>
              {line.slice(0, MAX_LINE_CHARS) || ' '}
            </span>
          ))}
        </code>
      </pre>
      {(hidden > 0 || isTruncated) && (
        <p className="flex flex-wrap items-center gap-x-3 text-sm text-muted-foreground">
          {hidden > 0 && (
            <Button
              variant="ghost"
              size="small"
              className="-ms-2.5 touch:-ms-3.5"
              onClick={() => setLimit(limit + MORE_LINES)}
            >
              {formatMessage(MESSAGES.showMore, { count: hidden })}
            </Button>
          )}
          {isTruncated && formatMessage(MESSAGES.truncated)}
        </p>
      )}
    </>
  );
}
