import { UserName } from '#src/shell/ui/people/user-name.tsx';

interface RepositoryLabelProps {
  readonly owner: string;
  readonly name: string;
}

/** A repository as `owner / name`. */
export const RepositoryLabel = ({ name, owner }: RepositoryLabelProps) => (
  <span className="block truncate">
    <span className="text-muted-foreground">
      <UserName pubkey={owner} /> /{' '}
    </span>
    <span className="font-semibold">{name}</span>
  </span>
);
