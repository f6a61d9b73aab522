/** A text for the user interface: English in ICU MessageFormat, with an id for the translations in the catalogs. */
export interface MessageDescriptor {
  /** Where it is used and what it is, for example `deleteChannel.title`. */
  readonly id: string;
  readonly defaultMessage: string;
  /** A hint for translators. */
  readonly description?: string;
}

/** Checks the type of a descriptor at its definition. */
export const messageDescriptor = (message: MessageDescriptor): MessageDescriptor => message;

export const messageDescriptorMap = <Key extends string>(
  messages: Readonly<Record<Key, MessageDescriptor>>,
): Readonly<Record<Key, MessageDescriptor>> => messages;
