/*
 * Hands the window's one Navigation to the components below its provider, with hooks to call it or
 * to follow part of its state.
 */
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { Navigation, NavigationState } from './navigation';

export const NavigationContext = createContext<Navigation | null>(null);

export function useNavigation(): Navigation {
  const navigation = useContext(NavigationContext);
  if (!navigation) throw new Error('This element belongs inside the workspace');
  return navigation;
}

/** In a narrow window the settings lie over everything but the navigation bar. */
export const isUnderSettings = ({ layout, openDialogs }: NavigationState) =>
  layout !== 'wide' && openDialogs.some(({ kind }) => kind === 'settings');

/**
 * The component renders again only when the selected value changes, so a selector should not build
 * a new object at each call.
 */
export function useNavigationState<Value>(selector: (state: NavigationState) => Value): Value {
  return useStore(useNavigation().state, selector);
}
