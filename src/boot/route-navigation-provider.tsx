import { useInsertionEffect, useRef, type ReactNode } from 'react';
import { RouteNavigationContext } from '#src/shell/routes/navigation.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';

export function RouteNavigationProvider({ children }: { readonly children: ReactNode }) {
  const currentLocation = useLocation();
  const currentNavigate = useNavigate();
  const location = useRef(currentLocation);
  const navigate = useRef(currentNavigate);
  useInsertionEffect(() => {
    location.current = currentLocation;
    navigate.current = currentNavigate;
  }, [currentLocation, currentNavigate]);
  return <RouteNavigationContext value={{ location, navigate }}>{children}</RouteNavigationContext>;
}
