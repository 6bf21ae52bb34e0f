import { useAction } from '../../core/forms/use-action';
import { useIsLeft } from '../../core/forms/use-is-left';
import { useCommunities } from '../communities-context';

/** Whoever has closed the dialog before its request failed is told over the channels. */
export function useToldFailure(communityId: string, failure: string) {
  const communities = useCommunities();
  const isLeft = useIsLeft();
  return async (request: () => Promise<unknown>): Promise<void> => {
    try {
      await request();
    } catch (error) {
      if (isLeft()) communities.fail(communityId, failure, error);
      throw error;
    }
  };
}

/** As `useAction`, for everything that changes a community. */
export function useSaving(communityId: string, failure = 'Не все изменения сохранены') {
  const action = useAction();
  const tellFailure = useToldFailure(communityId, failure);
  return { ...action, run: (save: () => Promise<unknown>) => action.run(() => tellFailure(save)) };
}
