import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { type ServerIdentityProps, useGroupParts } from '../parts.ts';

/** The dialog for the user's name on a server. */
export function ServerIdentityDialog(props: ServerIdentityProps) {
  const { ServerIdentity } = useGroupParts();
  return (
    ServerIdentity &&
    props.open && (
      <AskedPart onFailure={() => props.onOpenChange(false)}>
        <ServerIdentity {...props} />
      </AskedPart>
    )
  );
}
