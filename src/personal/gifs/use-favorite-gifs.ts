import { useContext, useSyncExternalStore } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import type { Gif } from './gif.ts';
import { favoriteGifs, subscribeFavoriteGifs, toggleFavoriteGif } from './favorite-gifs.ts';

/** Of the account, or of the device while nobody is logged in. Latest first. */
export function useFavoriteGifs() {
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const favorites = useSyncExternalStore(subscribeFavoriteGifs, () => favoriteGifs(pubkey));
  return {
    favorites,
    isFavorite: (id: string) => favorites.some((gif) => gif.id === id),
    toggleFavorite: (gif: Gif) => void toggleFavoriteGif(pubkey, gif),
  };
}
