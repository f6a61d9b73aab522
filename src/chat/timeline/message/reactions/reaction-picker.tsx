export const PICKER_BOX =
  'w-[min(20rem,90vw)] max-w-(--available-width) h-[min(360px,55dvh)] max-h-(--available-height) overflow-hidden p-0';

export interface ReactionPickerProps {
  /** A custom emoji comes as its shortcode between colons, with its image. */
  readonly onPick: (key: string, url?: string) => void;
}

/** Any emoji there is. */
export const ReactionPicker = (_props: ReactionPickerProps) => null;
