/*
 * Lays the interface's controls out on one page of titled cards, with made-up data and no calls to
 * a server. Controls that need a value get it from state in the section that shows them, so a
 * change stays within that section, while disabled examples have fixed values and handlers that do
 * nothing. Sections take no props and don't depend on each other; what several of them share is
 * the list of names and the message menu. To show another control, write a section and put it in a
 * card.
 */
import { Copy, Download, Ellipsis, Forward, MessageSquare, Pencil, Pin, Reply, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { ConfirmDialog } from '../alert-dialog';
import { Button } from '../button';
import { CheckField } from '../check-field';
import { Dialog, DialogClose, DialogContent, DialogFooter, DialogHeader, DialogTrigger } from '../dialog';
import { EmptyState } from '../empty-state';
import { Field } from '../field';
import { FileCard } from '../file-card';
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
import { Notice } from '../notice';
import { PersonRow } from '../person-row';
import { Popover, PopoverContent, PopoverTrigger } from '../popover';
import { RadioGroup } from '../radio-group';
import { type Rule, RuleChoice } from '../rule-choice';
import { ScrollArea } from '../scroll-area';
import { SearchField } from '../search-field';
import { Select } from '../select';
import { LoadingText, Skeleton, SkeletonRows } from '../skeleton';
import { Slider } from '../slider';
import { SwitchField } from '../switch-field';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../tabs';
import { RoleTag, RoleText, Tag } from '../tag';
import { ToggleGroup, ToggleGroupItem } from '../toggle-group';
import { Tooltip } from '../tooltip';
import { UnreadCountBadge } from '../unread-count-badge';
import { LetterAvatar, UserAvatar } from '../user-avatar';
import { VoiceWaveform } from '../voice-waveform';
import styles from './gallery.module.css';

/**
 * Names must differ: they serve as React keys and user ids, and the chosen row is found by
 * comparing them. Order and length matter too, because the sections pick by position: the submenu
 * takes the first three, and the chosen row starts as the second.
 */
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
  // The loading and empty cards are written in place because they need no state; the others have a
  // component each, so that moving a slider draws only its own section again.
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
        <Card title="Поля">
          <Fields />
        </Card>
        <Card title="Выбор">
          <Choices />
        </Card>
        <Card title="Вкладки и правила">
          <TabLists />
        </Card>
        <Card title="Строки людей, метки и счётчики">
          <People />
        </Card>
        <Card title="Файлы и звук">
          <Files />
        </Card>
        <Card title="Сообщения на месте">
          <Notices />
        </Card>
        <Card title="Загрузка">
          <SkeletonRows count={3} />
          <Skeleton shape="block" />
          <LoadingText>Загрузка сообщений</LoadingText>
        </Card>
        <Card title="Пусто">
          <EmptyState
            icon={<MessageSquare />}
            title="Сообщений пока нет"
            action={<Button small>Добавить в контакты</Button>}
          >
            Начните разговор.
          </EmptyState>
        </Card>
      </div>
    </main>
  );
}

/**
 * The title becomes a second-level heading under the page's single h1.
 */
function Card({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.card}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

/**
 * Draws a grid of four states by seven looks. A state is an object of props spread over each
 * button of its row, and its JSON text is the row's key, so two equal states would clash. The last
 * row is busy without a `busyLabel`, which makes the spinner cover the words.
 */
function Buttons() {
  // Stays `as const`, since a plain string array would not fit the `look` prop. "icon" is left out
  // because it has no words: its button is written apart, with a pencil and an `aria-label`.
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

/**
 * Offers one dialog for each phone presentation, and a single confirmation shared by the save and
 * delete buttons. Saving doesn't close the dialog it is in, so the confirmation opens over it,
 * which shows how two layers stack.
 */
function Dialogs() {
  // Holds both whether the confirmation is open and how it will end: null is closed, "works"
  // resolves and "fails" rejects.
  const [asking, setAsking] = useState<'works' | 'fails' | null>(null);
  // Stands for a request: resolves after 1.2 seconds and never rejects.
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
          // `asking` is the value from the render that made this handler, so closing during the
          // wait, which sets the state to null, doesn't change the outcome. With "fails" the
          // promise rejects with this message about 1.2 seconds after the confirmation; with
          // "works" it resolves.
          if (asking === 'fails') throw new Error('Проверьте подключение к интернету.');
        }}
        onClose={() => setAsking(null)}
      >
        Сообщение исчезнет у всех участников чата. Это действие нельзя отменить.
      </ConfirmDialog>
    </div>
  );
}

/**
 * Serves as content for both the button's menu and the context menu. Each use has its own state,
 * so muting in one leaves the other as it was. The slider sits in a plain div between separators,
 * not in a menu item.
 */
function MessageMenu() {
  const [quiet, setQuiet] = useState(true);
  // In percent: 100 is a fifth of the slider's way to 500, and steps of 5 lead to 105 or 95.
  const [volume, setVolume] = useState(100);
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
      <div className={styles.volume}>
        <Slider
          label="Громкость участника"
          value={volume}
          max={500}
          step={5}
          valueText={`${volume}%`}
          onChange={setVolume}
        />
      </div>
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

/**
 * Puts the same content under two roots, one opened by a button and one by a right click on an
 * area, so a change to the message menu shows in both.
 */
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

/**
 * The first row alternates presence by index: 0, 2 and 4 are online, 1, 3 and 5 are not. The
 * second goes through sizes, a picture address that is meant to fail, and letters in place of a
 * face.
 */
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
        <LetterAvatar id="g" letters="Р" label="Релиз 1.4" />
        <LetterAvatar id="n" letters="КН" label="Команда Nadri" className={styles.square} />
      </div>
    </>
  );
}

/**
 * Search and the microphone are controlled from here, while the name fields keep their own text
 * after `defaultValue`. The error is fixed text, not a check: it stays whatever is typed. Its
 * sample "an" has two characters, below the three that the hint asks for.
 */
function Fields() {
  const [query, setQuery] = useState('');
  const [device, setDevice] = useState('default');
  // Shared by both selects. "default" must stay among the values, since both start with it; the
  // other two show a label too long for its box and an option that can't be chosen.
  const devices = [
    { value: 'default', label: 'Устройство по умолчанию' },
    { value: 'headset', label: 'Микрофон гарнитуры с очень длинным именем от изготовителя' },
    { value: 'desk', label: 'Настольный микрофон', disabled: true },
  ];
  return (
    <>
      <SearchField label="Быстрый поиск чатов" value={query} onChange={setQuery} />
      <Field
        label="Имя пользователя"
        hint="3–32 символа: латиница, цифры, точка."
        defaultValue="anna.orlova"
      />
      <Field label="Имя пользователя" error="Проверьте длину и допустимые символы." defaultValue="an" />
      <Select label="Микрофон" value={device} options={devices} onChange={setDevice} />
      <Select label="Камера" value="default" options={devices} disabled onChange={() => {}} />
    </>
  );
}

function Choices() {
  // Drives three controls at once: the switch and the checkbox show it, and the disabled switch
  // shows its opposite. Clearing the checkbox therefore turns the first switch off and the
  // disabled one on.
  const [on, setOn] = useState(true);
  const [volume, setVolume] = useState(120);
  // The union is spelled out because `useState('all')` would infer a plain string. "none" belongs
  // to it although its option is disabled.
  const [mode, setMode] = useState<'all' | 'mentions' | 'none'>('all');
  return (
    <>
      <SwitchField checked={on} onChange={setOn}>
        Захватывать системный звук
      </SwitchField>
      <SwitchField checked={!on} disabled onChange={() => {}}>
        Недоступно
      </SwitchField>
      <CheckField checked={on} onChange={setOn}>
        Эхоподавление
      </CheckField>
      <Slider
        label="Громкость участника"
        value={volume}
        max={500}
        step={5}
        valueText={`${volume}%`}
        onChange={setVolume}
      />
      <Slider label="Недоступно" value={0} valueText="0%" disabled onChange={() => {}} />
      <RadioGroup
        label="Уведомления"
        value={mode}
        options={[
          { value: 'all', label: 'Все сообщения' },
          { value: 'mentions', label: 'Только упоминания', hint: 'И ответы на ваши сообщения.' },
          { value: 'none', label: 'Ничего', disabled: true },
        ]}
        onChange={setMode}
      />
    </>
  );
}

/**
 * Shows the same five tabs in two variants. Neither is controlled from here, so each keeps its own
 * selection, and choosing a tab in one doesn't move the other.
 */
function TabLists() {
  const [rule, setRule] = useState<Rule>('allow');
  // Each word is key, value and label in one. The first is also written out as `defaultValue` and
  // the third in the `disabled` check, so renaming either here means changing it there.
  const kinds = ['Фото', 'Видео', 'Аудио', 'Файлы', 'Ссылки'];
  return (
    <>
      {(['default', 'line'] as const).map((variant) => (
        <Tabs key={variant} defaultValue="Фото">
          <TabsList variant={variant}>
            {kinds.map((kind) => (
              <TabsTrigger key={kind} value={kind} disabled={kind === 'Аудио'}>
                {kind}
              </TabsTrigger>
            ))}
          </TabsList>
          {kinds.map((kind) => (
            <TabsContent key={kind} value={kind}>
              {kind}
            </TabsContent>
          ))}
        </Tabs>
      ))}
      <RuleChoice label="Просматривать канал" value={rule} onChange={setRule} />
      <RuleChoice label="Управлять каналами" value="deny" disabled onChange={() => {}} />
      <ToggleGroup defaultValue={['list']} variant="outline" spacing={0}>
        <ToggleGroupItem value="list">Список</ToggleGroupItem>
        <ToggleGroupItem value="grid">Сетка</ToggleGroupItem>
      </ToggleGroup>
    </>
  );
}

/**
 * Indexes decide the variety: rows 0 to 2 are online, 3 to 5 were seen recently, and row 0 alone
 * has the owner's tag. The badges below take a small count, a muted one and a large compact one.
 */
function People() {
  const [chosen, setChosen] = useState(people[1]);
  return (
    <>
      <ScrollArea className={styles.people}>
        {people.map((name, index) => (
          <PersonRow
            key={name}
            userId={name}
            name={name}
            online={index < 3}
            detail={index < 3 ? 'В сети' : 'Был(а) недавно'}
            current={name === chosen}
            onClick={() => setChosen(name)}
          >
            {index === 0 && <Tag>владелец</Tag>}
            <Button look="icon" small aria-label="Действия">
              <Ellipsis />
            </Button>
          </PersonRow>
        ))}
      </ScrollArea>
      <div className={styles.row}>
        <Tag>админ</Tag>
        <Tag tone="success">Сервер в сети</Tag>
        <RoleTag color="#ec48bd">Ведущий</RoleTag>
        <RoleTag color="#000000">Чёрный</RoleTag>
        <RoleText color="#ffb84d">Дизайн</RoleText>
        <UnreadCountBadge count={4} />
        <UnreadCountBadge count={12} muted />
        <UnreadCountBadge count={250} compact />
      </div>
    </>
  );
}

function Files() {
  // Goes to the first waveform as `progress` and comes back through `onSeek`, so a seek moves the
  // mark; nothing is played.
  const [position, setPosition] = useState(0.4);
  // Made by formula, so the shape is the same on each draw. The absolute value keeps samples
  // between 0 and 1: index 0 gives 0, index 1 about 0.97, index 2 about 0.24.
  const samples = Array.from({ length: 48 }, (_, index) =>
    Math.abs(Math.sin(index * 1.7) * Math.cos(index / 5)),
  );
  // The cards cover the three cases of `progress`: left out draws no bar, 42 draws one with that
  // value, and null draws one without a known value. The second waveform shows what an empty
  // recording looks like.
  return (
    <>
      <FileCard name="Что нового в 1.4.pdf" detail="182.4 КБ">
        <Tooltip text="Скачать">
          <Button look="icon" aria-label="Скачать">
            <Download size={18} />
          </Button>
        </Tooltip>
      </FileCard>
      <FileCard
        name="Сборка 1.4 с очень длинным именем файла, которое не помещается.zip"
        detail="42%"
        progress={42}
      />
      <FileCard name="Проверка.csv" detail="Ожидание" progress={null} />
      <VoiceWaveform samples={samples} progress={position} onSeek={setPosition} />
      <VoiceWaveform samples={[]} />
      <Popover>
        <PopoverTrigger render={<Button />}>Подробности</PopoverTrigger>
        <PopoverContent label="Подробности">Файл хранится на этом устройстве.</PopoverContent>
      </Popover>
    </>
  );
}

/**
 * Goes from a title alone to a notice with text, action and close button. Closing does nothing
 * here, so the example stays on the page.
 */
function Notices() {
  return (
    <>
      <Notice tone="success" title="Профиль обновлён" />
      <Notice
        tone="error"
        title="Не удалось сохранить изменения"
        action={<Button look="link">Повторить</Button>}
        onClose={() => {}}
      >
        Проверьте подключение к интернету.
      </Notice>
      <Notice title="Вы ограничиваете собственный доступ">После сохранения канал может закрыться.</Notice>
    </>
  );
}
