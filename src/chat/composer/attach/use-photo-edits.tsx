// Photos wait here, one after the other, for whoever wants to crop or turn them before they leave.
import { useState, type ComponentType, type ReactNode } from 'react';
import { MessageImageEditor } from '#src/media/crop/message-image-editor.tsx';
import type { SourceOptions, UploadSource } from './types.ts';

/** Larger ones are more than an editor can hold. */
const MAX_EDITED_BYTES = 40 * 2 ** 20;
const EDITED_TYPES: ReadonlySet<string> = new Set(['image/jpeg', 'image/png', 'image/webp', 'image/bmp']);

export interface PhotoEditorProps {
  readonly source: UploadSource;
  /** With the photo as it is to be sent, changed or not. */
  readonly onConfirm: (photo: File) => void;
  /** The photo is not sent. */
  readonly onCancel: () => void;
}

interface WaitingPhoto {
  readonly id: number;
  readonly source: UploadSource;
  readonly options: SourceOptions;
}

let lastId = 0;

export interface PhotoEdits {
  /** Photos wait for the editor, everything else is uploaded at once. */
  readonly enqueue: (sources: Iterable<UploadSource>, options?: SourceOptions) => void;
  /** Of the first photo that waits. */
  readonly editor: ReactNode;
}

export function usePhotoEdits(
  upload: (source: UploadSource, options: SourceOptions) => void,
  Editor: ComponentType<PhotoEditorProps> = MessageImageEditor,
  /** No photo waits any more. */
  onDone?: () => void,
): PhotoEdits {
  const [waiting, setWaiting] = useState<readonly WaitingPhoto[]>([]);
  const [first] = waiting;
  const leave = (photo: WaitingPhoto) => {
    setWaiting((current) => current.filter((each) => each !== photo));
    if (waiting.length === 1) onDone?.();
  };
  return {
    enqueue(sources, options = {}) {
      const photos: WaitingPhoto[] = [];
      for (const source of sources) {
        if (isEditable(source)) photos.push({ id: ++lastId, source, options });
        else upload(source, options);
      }
      if (photos.length > 0) setWaiting((current) => [...current, ...photos]);
    },
    editor: first && (
      <Editor
        key={first.id}
        source={first.source}
        onConfirm={(photo) => {
          upload(photo, first.options);
          leave(first);
        }}
        onCancel={() => leave(first)}
      />
    ),
  };
}

const isEditable = ({ size = 0, type }: UploadSource): boolean => EDITED_TYPES.has(type) && size <= MAX_EDITED_BYTES;
