import { expect, test } from 'vitest';
import { messagePreviewText } from './message-preview-text.ts';

test('messagePreviewText removes list markers, but keeps dashes and numbers within the text', () => {
  const content = 'Passes - today:\n- 09:12, 34° west\n2. **21:40**, over the ridge at 3. May';
  expect(messagePreviewText({ content, tags: [] })).toBe(
    'Passes - today: 09:12, 34° west 21:40, over the ridge at 3. May',
  );
});
