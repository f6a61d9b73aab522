import type { ComponentType } from 'react';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';

/** If a service fails, only that one stops. */
export function ServiceList({ services }: { readonly services: readonly ComponentType[] }) {
  return services.map((Service, at) => (
    <OptionalPart key={at}>
      <Service />
    </OptionalPart>
  ));
}
