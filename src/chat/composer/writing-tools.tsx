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
  /** The text box, which must be beside the tools in an `rt-field` element. */
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  /** The element in which a form can replace the text. */
  readonly place: HTMLElement | null;
  readonly onPickRole: (id: string) => void;
}

/** The tools of a text box: visible formatting, and suggestions for people, commands and emoji. */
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
