import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';

export interface SharedState<Value> {
  readonly value: Value;
  /** The current value, even if nothing has rendered since it changed. */
  readonly get: () => Value;
  readonly change: (next: (current: Value) => Value) => void;
}

/** State that all parts of a page share, and that is kept when the user leaves the page and returns. */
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
