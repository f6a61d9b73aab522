import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useNameOf } from './member-list-item.tsx';
import type { MemberSort } from './member-rows.ts';

const MESSAGES = messageDescriptorMap({
  search: { id: 'membersView.searchPlaceholder', defaultMessage: 'Search members' },
  role: { id: 'membersView.rolePlaceholder', defaultMessage: 'Role' },
  everyRole: { id: 'membersView.everyRole', defaultMessage: 'Every role' },
  noRole: { id: 'membersView.noRole', defaultMessage: 'No role' },
  invitedBy: { id: 'membersView.invitedByPlaceholder', defaultMessage: 'Invited by' },
  anyArrival: { id: 'membersView.anyArrival', defaultMessage: 'Any arrival' },
  anyLink: { id: 'membersView.invitedAnyLink', defaultMessage: 'Invited (any link)' },
  byInviter: { id: 'membersView.byInviter', defaultMessage: 'by {name}' },
  sort: { id: 'membersView.sortPlaceholder', defaultMessage: 'Sort' },
});
const SORTS = messageDescriptorMap({
  role: { id: 'membersView.sortRole', defaultMessage: 'By role' },
  name: { id: 'membersView.sortName', defaultMessage: 'By name' },
  seen: { id: 'membersView.sortSeen', defaultMessage: 'Recently seen' },
  'joined-newest': { id: 'membersView.sortNewest', defaultMessage: 'Newest members' },
  'joined-oldest': { id: 'membersView.sortOldest', defaultMessage: 'Oldest members' },
});

export interface ChosenFilters {
  readonly query: string;
  /** A role's id, `all` or `none`. */
  readonly role: string;
  /** A member's public key, `all` or `any`. */
  readonly inviter: string;
}

export interface MemberFiltersProps {
  readonly filters: ChosenFilters;
  readonly onFilter: (filters: ChosenFilters) => void;
  readonly sort: MemberSort;
  readonly onSort: (sort: MemberSort) => void;
  /** The members whose links were used to join. */
  readonly inviters: readonly string[];
}

export function MemberFilters({ filters, inviters, onFilter, onSort, sort }: MemberFiltersProps) {
  const { formatMessage } = useAppIntl();
  const { control } = useCommunityPage();
  const roles = control?.roster.roles.toSorted(compareRoles) ?? [];
  return (
    <div className="grid grid-cols-2 gap-2 sm:flex sm:items-center [&>[role=combobox]]:w-auto [&>[role=combobox]]:flex-1">
      <SearchField
        value={filters.query}
        onChange={(query) => onFilter({ ...filters, query })}
        placeholder={formatMessage(MESSAGES.search)}
        className="col-span-2 sm:flex-2"
      />
      <Select value={filters.role} onValueChange={(role) => onFilter({ ...filters, role })}>
        <SelectTrigger aria-label={formatMessage(MESSAGES.role)}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value="all">{formatMessage(MESSAGES.everyRole)}</SelectItem>
          {roles.map(({ name, roleId }) => (
            <SelectItem key={roleId} value={roleId}>
              {name}
            </SelectItem>
          ))}
          <SelectItem value="none">{formatMessage(MESSAGES.noRole)}</SelectItem>
        </SelectContent>
      </Select>
      {inviters.length > 0 && (
        <Select value={filters.inviter} onValueChange={(inviter) => onFilter({ ...filters, inviter })}>
          <SelectTrigger aria-label={formatMessage(MESSAGES.invitedBy)}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value="all">{formatMessage(MESSAGES.anyArrival)}</SelectItem>
            <SelectItem value="any">{formatMessage(MESSAGES.anyLink)}</SelectItem>
            {inviters.map((inviter) => (
              <SelectItem key={inviter} value={inviter}>
                <ByInviter pubkey={inviter as Pubkey} />
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
      <Select value={sort} onValueChange={(value) => onSort(value as MemberSort)}>
        <SelectTrigger aria-label={formatMessage(MESSAGES.sort)}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {Object.entries(SORTS).map(([value, text]) => (
            <SelectItem key={value} value={value}>
              {formatMessage(text)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  );
}

const ByInviter = ({ pubkey }: { readonly pubkey: Pubkey }) =>
  useAppIntl().formatMessage(MESSAGES.byInviter, { name: useNameOf(pubkey) });
