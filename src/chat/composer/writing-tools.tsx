import type { RefObject } from 'react';
import { ChatCommands } from './bots/chat-commands.tsx';
import { EmojiShortcodeAutocomplete } from './complete/emoji-shortcode-autocomplete.tsx';
import { MentionAutocomplete } from './complete/mention-autocomplete.tsx';
import { FormatToolbar } from './text/format-toolbar.tsx';
import { PaintedText } from './text/painted-text.tsx';
import type { ChatWriting } from './types.ts';
import type { Writer } from './use-writer.ts';

export interface WritingToolsProps extends Pick<
  ChatWriting,
  'bots' | 'canModerate' | 'canMentionEveryone' | 'mentionPeers' | 'mentionPubkeys' | 'mentionRoles' | 'recentAuthors'
> {
  readonly writer: Writer;
  /** Of the box, which stands beside the tools in an `rt-field`. */
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** Where a form can stand in place of the text. */
  readonly place: HTMLElement | null;
  readonly onPickRole: (id: string) => void;
}

/** What helps to write in a text box: its formatting shows, and lists suggest people, commands and emoji. */
export function WritingTools({ writer, textareaRef, place, onPickRole, ...chat }: WritingToolsProps) {
  const { rich } = writer;
  return (
    <>
      <PaintedText rich={rich} />
      <FormatToolbar rich={rich} />
      {chat.mentionPubkeys && (
        <MentionAutocomplete
          textareaRef={textareaRef}
          content={rich.display}
          restrictToPubkeys={chat.mentionPubkeys}
          peers={chat.mentionPeers}
          allowEveryone={chat.canMentionEveryone}
          roles={chat.mentionRoles ?? []}
          isMentionStart={rich.handle.isMentionStart}
          onInsertMention={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
          onPickRole={onPickRole}
          namesRef={writer.namesRef}
        />
      )}
      <ChatCommands {...chat} writer={writer} textareaRef={textareaRef} place={place} />
      <EmojiShortcodeAutocomplete
        textareaRef={textareaRef}
        content={rich.display}
        onInsertEmoji={({ end, replacement, start }) => rich.handle.replaceRange(start, end, replacement)}
      />
    </>
  );
}
