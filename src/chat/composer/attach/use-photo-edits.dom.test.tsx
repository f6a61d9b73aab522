import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { usePhotoEdits, type PhotoEditorProps, type PhotoEdits } from './use-photo-edits.tsx';

test('photos wait for their editor one after the other; everything else leaves at once', () => {
  const uploaded: string[] = [];
  let edits: PhotoEdits | undefined;
  let editor: PhotoEditorProps | undefined;
  const Editor = (props: PhotoEditorProps) => {
    editor = props;
    return <b>{props.source.name}</b>;
  };
  const Composer = () => {
    edits = usePhotoEdits(({ name }, { spoiler }) => void uploaded.push(spoiler ? `${name} covered` : name), Editor);
    return edits.editor;
  };
  const host = document.createElement('div');
  const root = createRoot(host);
  act(() => root.render(<Composer />));
  const file = (name: string, type: string) => new File(['x'], name, { type });
  const jpeg = (name: string) => file(name, 'image/jpeg');
  const large = { name: 'large', type: 'image/png', size: 50 * 2 ** 20, load: async () => jpeg('large') };
  const unknown = { name: 'from the gallery', type: 'image/png', load: async () => jpeg('x') };
  act(() =>
    edits?.enqueue(
      [jpeg('1'), file('paper', 'application/pdf'), jpeg('2'), file('wave', 'image/gif'), large, unknown],
      {
        spoiler: true,
      },
    ),
  );
  expect(uploaded.splice(0)).toEqual(['paper covered', 'wave covered', 'large covered']);
  expect(host.textContent).toBe('1');
  act(() => editor?.onConfirm(jpeg('1 cut')));
  expect(host.textContent).toBe('2');
  act(() => editor?.onCancel());
  expect(host.textContent).toBe('from the gallery');
  act(() => editor?.onConfirm(jpeg('3')));
  expect([uploaded, host.textContent]).toEqual([['1 cut covered', '3 covered'], '']);
  act(() => root.unmount());
});
