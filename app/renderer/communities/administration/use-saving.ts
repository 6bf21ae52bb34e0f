import { useAction } from '../../core/forms/use-action';
import { useIsLeft } from '../../core/forms/use-is-left';
import { useCommunities } from '../communities-context';

/** As `useAction`, but whoever has closed the dialog meanwhile is told of a failure as well. */
export function useSaving(communityId: string, failure = 'Не все изменения сохранены') {
  const communities = useCommunities();
  const isLeft = useIsLeft();
  const action = useAction();
  const run = (save: () => Promise<unknown>) =>
    action.run(async () => {
      try {
        await save();
      } catch (error) {
        if (isLeft()) communities.fail(communityId, failure, error);
        throw error;
      }
    });
  return { ...action, run };
}
