/** A text for people: English as ICU MessageFormat, under an id that the catalogs of other languages use. */
export interface MessageDescriptor {
  /** Where it is used and what it is, as in `deleteChannel.title`. */
  readonly id: string;
  readonly defaultMessage: string;
  /** A hint for translators. */
  readonly description?: string;
}

/** Checks the type of a descriptor where it stands. */
export const messageDescriptor = (message: MessageDescriptor): MessageDescriptor => message;

export const messageDescriptorMap = <Key extends string>(
  messages: Readonly<Record<Key, MessageDescriptor>>,
): Readonly<Record<Key, MessageDescriptor>> => messages;
