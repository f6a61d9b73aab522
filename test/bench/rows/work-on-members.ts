import { openFewMembers, openManyMembers, workOnMembers } from '../large-membership.ts';

const few = await openFewMembers();
const many = await openManyMembers();

export default {
  name: 'longest time without a frame while 5,000 members are searched, sorted and chosen',
  peer: 'with 14 members',
  atMost: 2,
  ours: () => workOnMembers(many),
  theirs: () => workOnMembers(few),
};
