/*
 * Creates a category, or edits one if the dialog's category is found in the community. Submitting
 * runs save through useSaving, and the dialog closes only when run reports success. For an
 * existing category the form shares a ref with the permission editor, and save hands the rename to
 * the function in that ref, so one submit covers the name and the rights.
 */
import { type FormEvent, useRef } from 'react';
import { useDraft } from '../../core/forms/use-draft';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { useCommunities } from '../communities-context';
import type { CommunityDialogProps } from '../community-dialog';
import styles from './administration.module.css';
import { PermissionOverridesEditor, type SaveRights } from './permission-overrides-editor';
import { useSaving } from './use-saving';

export function CategoryDialog({ community, dialog, onClose }: CommunityDialogProps<'category'>) {
  const { changes } = useCommunities();
  const category = community.categories.find(({ id }) => id === dialog.category?.id);
  const { fields, edit } = useDraft({ name: category?.name ?? '' });
  const { busy, error, run } = useSaving(community.id);
  // Stays null for a new category, because the editor is not rendered then; save falls back to the
  // plain update.
  const rights = useRef<SaveRights>(null);

  const save = async () => {
    // Passed on as a function and not run beforehand, so that the saving of the rights decides
    // when the rename is sent.
    const update = async () => {
      // Saving only the rights sends no rename. For a new category the right side is undefined,
      // which equals no string, so the request is made.
      if (fields.name.trim() === category?.name) return;
      await changes.saveCategory(community.id, category?.id ?? null, fields.name);
    };
    await (rights.current ? rights.current(update) : update());
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!fields.name.trim()) return;
    if (await run(save)) onClose();
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        className={category ? (styles.wide ?? '') : ''}
        mobilePresentation={category ? 'full-height' : 'form'}
      >
        <div className={styles.scroll}>
          <DialogHeader title={category ? 'Переименовать категорию' : 'Создать категорию'}>
            Категории объединяют текстовые и голосовые каналы в боковой панели.
          </DialogHeader>
          <form className={styles.form} onSubmit={submit}>
            <Field
              label="Название"
              maxLength={100}
              value={fields.name}
              error={error}
              onChange={(event) => edit({ name: event.target.value })}
            />
            <DialogFooter>
              <Button look="quiet" onClick={onClose}>
                Отмена
              </Button>
              <Button type="submit" look="primary" busy={busy} disabled={!fields.name.trim()}>
                {category ? 'Сохранить' : 'Создать'}
              </Button>
            </DialogFooter>
          </form>
          {category && (
            <section className={styles.rights} inert={busy}>
              <h3>Права доступа</h3>
              <p className={styles.note}>
                Настройте наследуемые правила ролей и отдельных участников для каналов категории.
              </p>
              <PermissionOverridesEditor community={community} category={category} saveRights={rights} />
            </section>
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}
