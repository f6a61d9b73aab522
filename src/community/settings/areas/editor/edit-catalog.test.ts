import { expect, test } from 'vitest';
import { areasOfLines, changeCategory, newArea, newCategory } from './edit-catalog.ts';

test('changeCategory updates existing areas when the category gains competence or a gender field', () => {
  const category = newCategory();
  const [wood] = areasOfLines('Wood', 'en', category);
  const content = { categories: [category], groups: [], areas: [wood!, newArea('leisure', { competence: false })] };
  const starred = changeCategory(content, { ...category, competence: true });
  expect(starred.areas.map(({ competence }) => competence)).toEqual([true, false]);

  const { areas } = changeCategory(content, { ...category, aboutField: 'gender' });
  expect(areas.map(({ aboutValue }) => typeof aboutValue)).toEqual(['string', 'undefined']);
  // The choices of members depend on it.
  expect(changeCategory({ ...content, areas }, { ...category, aboutField: 'age' }).areas).toEqual(areas);
});
