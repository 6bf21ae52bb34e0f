import { Copy, Ellipsis, Forward, Pencil, Pin, Reply, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { ConfirmDialog } from '../alert-dialog';
import { Button } from '../button';
import { Dialog, DialogClose, DialogContent, DialogFooter, DialogHeader, DialogTrigger } from '../dialog';
import { Field } from '../field';
import {
  ContextMenu,
  ContextMenuTrigger,
  Menu,
  MenuCheckItem,
  MenuContent,
  MenuItem,
  MenuSeparator,
  MenuTrigger,
  SubMenu,
} from '../menu';
import { UserAvatar } from '../user-avatar';
import styles from './gallery.module.css';

const people = [
  'Олег Жданов',
  'Игорь Лебедев',
  'Вера Лебедева',
  'Света Панова',
  'Мария Котова',
  'Анна Орлова',
];

/** Every control in its states, for developers: `npx vite -c app/vite.config.ts`, then /ui/gallery/. No build contains it. */
export function Gallery() {
  return (
    <main className={styles.page}>
      <h1>Элементы управления</h1>
      <div className={styles.sheet}>
        <Card title="Кнопки">
          <Buttons />
        </Card>
        <Card title="Диалоги">
          <Dialogs />
        </Card>
        <Card title="Меню">
          <Menus />
        </Card>
        <Card title="Люди">
          <Avatars />
        </Card>
      </div>
    </main>
  );
}

function Card({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.card}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

function Buttons() {
  const looks = ['primary', 'outline', 'quiet', 'danger', 'danger-solid', 'link'] as const;
  return (
    <>
      {[{}, { small: true }, { disabled: true }, { busy: true, disabled: true }].map((state) => (
        <div key={JSON.stringify(state)} className={styles.row}>
          {looks.map((look) => (
            <Button key={look} look={look} {...state}>
              Сохранить
            </Button>
          ))}
          <Button look="icon" aria-label="Изменить" {...state}>
            <Pencil size={18} />
          </Button>
        </div>
      ))}
    </>
  );
}

function Dialogs() {
  const [asking, setAsking] = useState<'works' | 'fails' | null>(null);
  const wait = () => new Promise((resolve) => setTimeout(resolve, 1200));
  return (
    <div className={styles.row}>
      {(['compact', 'form', 'full-height', 'fullscreen'] as const).map((presentation) => (
        <Dialog key={presentation}>
          <DialogTrigger render={<Button />}>{presentation}</DialogTrigger>
          <DialogContent mobilePresentation={presentation}>
            <DialogHeader title="Информация о группе">Название, аватар, участники и роли.</DialogHeader>
            <Field label="Название" defaultValue="Релиз 1.4" />
            <DialogFooter>
              <DialogClose render={<Button look="quiet" />}>Отмена</DialogClose>
              <Button look="primary" onClick={() => setAsking('works')}>
                Сохранить
              </Button>
            </DialogFooter>
          </DialogContent>
        </Dialog>
      ))}
      <Button look="danger" onClick={() => setAsking('works')}>
        Удалить
      </Button>
      <Button look="danger" onClick={() => setAsking('fails')}>
        Удалить с ошибкой
      </Button>
      <ConfirmDialog
        open={asking !== null}
        title="Удалить сообщение?"
        icon={<Trash2 />}
        danger
        confirmLabel="Да"
        onConfirm={async () => {
          await wait();
          if (asking === 'fails') throw new Error('Проверьте подключение к интернету.');
        }}
        onClose={() => setAsking(null)}
      >
        Сообщение исчезнет у всех участников чата. Это действие нельзя отменить.
      </ConfirmDialog>
    </div>
  );
}

function MessageMenu() {
  const [quiet, setQuiet] = useState(true);
  return (
    <MenuContent>
      <MenuItem icon={<Reply />}>Ответить</MenuItem>
      <MenuItem icon={<Pencil />} disabled>
        Изменить
      </MenuItem>
      <MenuItem icon={<Copy />}>Копировать текст</MenuItem>
      <MenuItem icon={<Pin />}>Закрепить</MenuItem>
      <MenuCheckItem checked={quiet} onChange={setQuiet}>
        Без звука
      </MenuCheckItem>
      <MenuSeparator />
      <SubMenu icon={<Forward />} label="Переслать">
        {people.slice(0, 3).map((name) => (
          <MenuItem key={name}>{name}</MenuItem>
        ))}
      </SubMenu>
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} danger>
        Удалить
      </MenuItem>
    </MenuContent>
  );
}

function Menus() {
  return (
    <>
      <Menu>
        <MenuTrigger render={<Button look="icon" aria-label="Действия" />}>
          <Ellipsis size={18} />
        </MenuTrigger>
        <MessageMenu />
      </Menu>
      <ContextMenu>
        <ContextMenuTrigger className={styles.area}>Правая кнопка мыши</ContextMenuTrigger>
        <MessageMenu />
      </ContextMenu>
    </>
  );
}

function Avatars() {
  return (
    <>
      <div className={styles.row}>
        {people.map((name, index) => (
          <UserAvatar key={name} userId={name} label={name} online={index % 2 === 0} />
        ))}
      </div>
      <div className={styles.row}>
        <UserAvatar userId="a" label="Маленький" size="sm" online />
        <UserAvatar userId="b" label="Обычный" />
        <UserAvatar userId="c" label="Большой" size="lg" online />
        <UserAvatar userId="d" label="Недоступная картинка" avatarUrl="/missing.png" />
      </div>
    </>
  );
}
