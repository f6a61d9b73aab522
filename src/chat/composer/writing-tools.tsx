import type { RefObject } from 'react';
import { SlashCommandAutocomplete } from '../timeline/panels/slash/slash-command-autocomplete.tsx';
import { EmojiShortcodeAutocomplete } from './complete/emoji-shortcode-autocomplete.tsx';
import { MentionAutocomplete } from './complete/mention-autocomplete.tsx';
import { FormatToolbar } from './text/format-toolbar.tsx';
import { PaintedText } from './text/painted-text.tsx';
import type { ChatWriting } from './types.ts';
import type { Writer } from './use-writer.ts';

export interface WritingToolsProps extends Pick<
  ChatWriting,
  'canModerate' | 'canMentionEveryone' | 'mentionPubkeys' | 'mentionRoles'
> {
  readonly writer: Writer;
  /** Of the box, which stands beside the tools in an `rt-field`. */
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  readonly onPickRole: (id: string) => void;
}

/** What helps to write in a text box: its formatting shows, and lists suggest people, commands and emoji. */
export function WritingTools({ writer, textareaRef, onPickRole, ...chat }: WritingToolsProps) {
  const { capabilities, rich, runCommand } = writer;
  return (
    <>
      <PaintedText rich={rich} />
      <FormatToolbar rich={rich} />
      {chat.mentionPubkeys && (
        <MentionAutocomplete
          textareaRef={textareaRef}
          content={rich.display}
          restrictToPubkeys={chat.mentionPubkeys}
          allowEveryone={chat.canMentionEveryone}
          roles={chat.mentionRoles ?? []}
          isMentionStart={rich.handle.isMentionStart}
          onInsertMention={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
          onPickRole={onPickRole}
        />
      )}
      <SlashCommandAutocomplete
        textareaRef={textareaRef}
        content={rich.display}
        canModerate={chat.canModerate ?? false}
        capabilities={capabilities}
        onInsertCommand={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
        onRunCommand={runCommand}
      />
      <EmojiShortcodeAutocomplete
        textareaRef={textareaRef}
        content={rich.display}
        onInsertEmoji={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
      />
    </>
  );
}
