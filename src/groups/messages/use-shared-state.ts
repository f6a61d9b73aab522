import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';

export interface SharedState<Value> {
  readonly value: Value;
  /** What it is now, also where nothing was drawn since. */
  readonly get: () => Value;
  readonly change: (next: (current: Value) => Value) => void;
}

/** State that all parts of a page have in common, and that is still there when somebody comes back. */
export function useSharedState<Value>(
  queryKey: readonly unknown[],
  first: Value,
  { gcTime }: { readonly gcTime?: number } = {},
): SharedState<Value> {
  const queryClient = useQueryClient();
  const { data } = useQuery<Value>({ queryKey, queryFn: skipToken, ...(gcTime !== undefined && { gcTime }) });
  const get = () => queryClient.getQueryData<Value>(queryKey) ?? first;
  return {
    value: data ?? first,
    get,
    change: (next) => void queryClient.setQueryData(queryKey, next(get())),
  };
}
