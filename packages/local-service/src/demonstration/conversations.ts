/*
 * Holds the written content of the demonstration: five people, their group chat and their private
 * chats, with the types that describe them. Apart from the generated walks it is plain data, which
 * demonstration.ts signs up and plays back through the service. Times and references are relative:
 * a line gives the minutes since the one before it and points to earlier lines by counting
 * upwards. Moving, adding or removing a line can therefore change what a later line refers to.
 */
import { LAKE_VIDEO, photo, ROUTE, type Upload } from './media';
import { type Landscape, type PictureShape, paintAvatar, paintLandscape } from './pictures';

export interface Person {
  /**
   * The sign-in address is made from this as well, through emailOf in demonstration.ts, so it has
   * to be unique among the people.
   */
  username: string;
  firstName: string;
  lastName: string;
  /**
   * A function, so the picture is painted when someone asks for it and not when the module loads.
   */
  avatar: () => Buffer;
}

/**
 * The keys are the names by which the scripts address people, as in people.anna, and here each
 * equals the username. Using satisfies checks the entries but keeps the exact keys, which
 * PersonName needs; a Record annotation would widen them to string.
 */
export const PEOPLE = {
  anna: {
    username: 'anna',
    firstName: 'Анна',
    lastName: 'Соколова',
    avatar: () => paintAvatar([242, 153, 120], [250, 214, 165]),
  },
  boris: {
    username: 'boris',
    firstName: 'Борис',
    lastName: 'Громов',
    avatar: () => paintAvatar([46, 94, 120], [126, 186, 181]),
  },
  vera: {
    username: 'vera',
    firstName: 'Вера',
    lastName: 'Лебедева',
    avatar: () => paintAvatar([120, 92, 160], [222, 176, 206]),
  },
  gleb: {
    username: 'gleb',
    firstName: 'Глеб',
    lastName: 'Орлов',
    avatar: () => paintAvatar([66, 110, 72], [190, 205, 120]),
  },
  dasha: {
    username: 'dasha',
    firstName: 'Дарья',
    lastName: 'Зимина',
    avatar: () => paintAvatar([60, 90, 160], [170, 208, 240]),
  },
} satisfies Record<string, Person>;

export type PersonName = keyof typeof PEOPLE;

/**
 * One message of a scripted conversation. The type parameter sets who may speak and react, so
 * another cast of people can use the same shape; without it only the five friends are accepted.
 */
export interface Line<Name extends string = PersonName> {
  from: Name;
  text: string;
  /** Minutes since the line before; a few when absent. */
  after?: number;
  /**
   * Describes a single picture by its file name and scene. Lines with several pictures, or with
   * pictures of a chosen size, use files instead.
   */
  picture?: { name: string; view: Landscape };
  files?: Upload[];
  /** Forwards the line that many places above; its own text is not used. */
  forwards?: number;
  /** The text before it was edited. */
  before?: string;
  /** Replies to the line that many places above. */
  answers?: number;
  /**
   * Keyed by person, so each can leave at most one reaction on a line.
   */
  reactions?: Partial<Record<Name, string>>;
  /**
   * Several lines of one conversation may be pinned; the group chat has three.
   */
  isPinned?: boolean;
}

/**
 * These count minutes, to match the field after, unlike HOUR and DAY from core/time, which are
 * milliseconds. Here 3 * HOURS is 180 and 1 * DAYS is 1440; mixing the two kinds would put
 * messages far out of place.
 */
const HOURS = 60;
const DAYS = 24 * HOURS;

/**
 * Shared by the group's avatar, single pictures and the walks. Variants are spread into a new
 * object, because a change made in place would show up in all of them.
 */
const DAWN: Landscape = {
  sky: [92, 124, 176],
  horizon: [248, 196, 160],
  hills: [52, 66, 92],
  sun: [0.68, 0.4],
  hasLake: true,
};
/**
 * Leaves hasLake out, so a daytime picture with water has to add it, as the panorama in the group
 * chat does.
 */
const NOON: Landscape = {
  sky: [84, 154, 214],
  horizon: [206, 230, 240],
  hills: [48, 98, 74],
  sun: [0.3, 0.14],
};
const DUSK: Landscape = {
  sky: [58, 52, 104],
  horizon: [240, 130, 100],
  hills: [36, 32, 60],
  sun: [0.24, 0.44],
  hasLake: true,
};

/**
 * Wide, tall, square and very wide pictures, so that one message mixes different proportions. Each
 * walk uses all five, which makes 65 pictures over 13 walks.
 */
const SHAPES: PictureShape[] = [
  { width: 300, height: 200 },
  { width: 200, height: 300 },
  { width: 240, height: 240 },
  { width: 480, height: 180 },
  { width: 320, height: 180 },
];

/** Many small pictures, all different. */
const WALKS: Line[] = Array.from({ length: 13 }, (_, walk) => ({
  from: walk % 3 === 0 ? 'anna' : 'gleb',
  text: `Прогулка ${walk + 1}`,
  after: 1 * DAYS,
  files: SHAPES.map((shape, index) => {
    // Starts one scene further with each walk: the first goes dawn, noon, dusk, dawn, noon, and
    // the second begins with noon. The remainder is always 0 to 2, so the fallback only satisfies
    // the type checker.
    const view = [DAWN, NOON, DUSK][(walk + index) % 3] ?? NOON;
    // Numbers the pictures from 0 to 64 and moves the sun sideways by 0.13 for each, wrapping at
    // 1: picture 7 gets 0.91 and picture 8 gets 0.04. The position would first repeat after 100
    // pictures, so all 65 differ. The second coordinate stays that of the scene, and as const
    // keeps the pair from becoming a plain array.
    const sun = [((walk * 5 + index) * 0.13) % 1, view.sun[1]] as const;
    return photo(`Прогулка ${walk + 1}-${index + 1}.png`, { ...view, sun }, shape);
  }),
}));

/**
 * Everyone who speaks in lines must also be in members, since only they are put in the chat; Anna
 * creates it and is left out of the invited. The written gaps add up to 10 days and 4 hours, well
 * inside the 30 days between the sign-ups and the end. In answers, 1 means the line directly
 * above, as when Boris replies to Dasha's question about Friday, and 2 skips one line.
 */
export const GROUP = {
  title: 'Поход на Ладогу',
  avatar: () => paintLandscape(DAWN),
  members: ['anna', 'boris', 'vera', 'gleb', 'dasha'] satisfies PersonName[],
  lines: [
    { from: 'anna', text: 'Всем привет! Собираю нас здесь, чтобы не потерять договорённости.' },
    { from: 'boris', text: 'О, наконец-то отдельный чат' },
    { from: 'vera', text: 'Привет! Когда едем?' },
    {
      from: 'anna',
      text: 'Предлагаю выходные через две недели. Выезжаем в пятницу вечером, возвращаемся в воскресенье.',
    },
    { from: 'gleb', text: 'Мне подходит', reactions: { anna: '👍' } },
    { from: 'dasha', text: 'В пятницу я работаю до семи. Успеем?' },
    { from: 'boris', text: 'Конечно, заберу тебя прямо с работы.', answers: 1, reactions: { dasha: '❤️' } },
    { from: 'vera', text: 'А ночуем в палатках или снимем домик?', after: 3 * HOURS },
    { from: 'gleb', text: 'Палатки! Обещают до +18, самое то.' },
    { from: 'vera', text: 'Ночью тоже +18? 🙂' },
    { from: 'gleb', text: 'Ночью +9. Возьми тёплый спальник.' },
    { from: 'anna', text: 'У меня есть лишний, привезу.', answers: 2, reactions: { vera: '🙏' } },
    { from: 'boris', text: 'Сколько у нас палаток?', after: 1 * DAYS },
    { from: 'anna', text: 'У меня трёхместная.' },
    { from: 'gleb', text: 'У меня двухместная. Итого ровно пять мест.' },
    { from: 'dasha', text: 'Идеально' },
    {
      from: 'anna',
      text: '**Что берём**\n\n- палатки: Анна, Глеб\n- котелок и горелка: Борис\n- аптечка: Вера\n- еда на пятерых: Даша составит список\n- фонарики — каждый свой',
      isPinned: true,
      reactions: { boris: '👍', vera: '👍', gleb: '👍', dasha: '👍' },
    },
    { from: 'boris', text: 'Горелку проверил, работает.', after: 5 * HOURS },
    { from: 'boris', text: 'Газ куплю по дороге.' },
    {
      from: 'dasha',
      text: 'Список еды готов: гречка, макароны, тушёнка, сыр, хлеб, яблоки, чай, печенье. Что забыла?',
    },
    { from: 'vera', text: 'Сгущёнку!' },
    { from: 'gleb', text: 'И картошку, испечём в углях.' },
    { from: 'dasha', text: 'Добавила и то и другое.', reactions: { vera: '🎉', gleb: '🎉' } },
    { from: 'boris', text: 'Кто-нибудь ест без мяса?', after: 2 * HOURS },
    { from: 'vera', text: 'Я. Мне гречки с грибами, пожалуйста.' },
    { from: 'dasha', text: 'Учла.', answers: 1 },
    {
      from: 'gleb',
      text: 'Посмотрел карту: от станции до стоянки шесть километров по лесной дороге.',
      after: 1 * DAYS,
    },
    { from: 'gleb', text: 'Машиной можно подъехать почти вплотную, последние 800 метров пешком.' },
    { from: 'anna', text: 'Отлично. Рюкзаки всё равно не перегружаем.' },
    { from: 'vera', text: 'А вода там есть?' },
    { from: 'gleb', text: 'Озеро огромное 🙂 Но питьевую возьмём с собой, литров двадцать.' },
    { from: 'boris', text: 'Канистры с меня.' },
    { from: 'dasha', text: 'Скинемся после поездки или заранее?', after: 4 * HOURS },
    { from: 'anna', text: 'После. Чеки складываем, потом поделим поровну.' },
    { from: 'boris', text: 'Ок' },
    {
      from: 'vera',
      text: 'Прогноз обновили: в субботу солнце, в воскресенье к обеду возможен дождь.',
      after: 2 * DAYS,
    },
    { from: 'gleb', text: 'Значит, в воскресенье собираемся пораньше.' },
    { from: 'anna', text: 'Подъём в восемь?' },
    { from: 'boris', text: 'В девять!', reactions: { dasha: '😂', vera: '😂' } },
    { from: 'anna', text: 'Договорились, полдевятого.' },
    { from: 'dasha', text: 'Выехали, мы с Борисом уже за городом.', after: 3 * DAYS },
    { from: 'anna', text: 'Мы тоже. Вера спит на заднем сиденье.' },
    { from: 'vera', text: 'Не сплю!' },
    {
      from: 'gleb',
      text: 'Я на месте, занял поляну у воды. Костёр разведу к вашему приезду.',
      reactions: { anna: '🔥', boris: '🔥' },
    },
    {
      from: 'gleb',
      text: 'Вот так здесь сейчас',
      picture: { name: 'Закат на стоянке.png', view: DUSK },
      reactions: { dasha: '😍', vera: '😍' },
    },
    { from: 'dasha', text: 'Какая красота!!!' },
    { from: 'boris', text: 'Будем через сорок минут.' },
    {
      from: 'anna',
      text: 'Доброе утро! Кто проспал рассвет, тому вот',
      after: 8 * HOURS,
      picture: { name: 'Рассвет.png', view: DAWN },
      reactions: { boris: '😴', gleb: '❤️' },
    },
    { from: 'boris', text: 'Я и рассвет — несовместимы.' },
    {
      from: 'vera',
      text: 'С холма видно всё озеро',
      after: 5 * HOURS,
      picture: { name: 'Вид с холма.png', view: NOON },
    },
    { from: 'dasha', text: 'Поставлю на заставку' },
    {
      from: 'boris',
      text: 'И остальные, подряд',
      files: [
        photo('Панорама.png', { ...NOON, hasLake: true }, { width: 1200, height: 400 }),
        photo('Сосна.png', DAWN, { width: 400, height: 640 }),
        photo('Берег.png', { ...NOON, sun: [0.8, 0.2] }),
        photo('Вечер.png', { ...DUSK, sun: [0.6, 0.42] }, { width: 480, height: 480 }),
      ],
      reactions: { anna: '🔥' },
    },
    { from: 'gleb', text: 'Снял минуту тишины', files: [LAKE_VIDEO] },
    { from: 'gleb', text: 'Маршрут, если кто-то захочет повторить', files: [ROUTE], isPinned: true },
    { from: 'anna', text: 'Все дома?', after: 1 * DAYS },
    { from: 'boris', text: 'Мы да' },
    { from: 'gleb', text: 'Да! Палатки сушатся на балконе.' },
    {
      from: 'vera',
      text: 'Спасибо вам всем, это были лучшие выходные за год.',
      reactions: { anna: '❤️', boris: '❤️', gleb: '❤️', dasha: '❤️' },
    },
    { from: 'dasha', text: 'Посчитала чеки: выходит по 1 840 ₽ с каждого.', after: 5 * HOURS },
    { from: 'gleb', text: 'Перевёл' },
    { from: 'vera', text: 'И я' },
    { from: 'boris', text: 'Куда едем в следующий раз?', after: 20 * HOURS },
    {
      from: 'gleb',
      text: 'Карелия! Там есть маршрут на три дня: https://example.org/karelia',
      isPinned: true,
    },
    { from: 'dasha', text: 'Я за. Анна, что скажешь?' },
  ] as Line[],
};

/**
 * The first of the pair opens the chat with a greeting that is not part of lines, and only these
 * two may speak. The position in the list sets the time: each conversation is given an end 3 hours
 * before that of the previous one, so the fourth ends 9 hours before the first. The gaps should
 * fit into the 20 days between the greeting and the end; the walks take 13 of them.
 */
export const DIRECT: { between: [PersonName, PersonName]; lines: Line[] }[] = [
  {
    between: ['anna', 'boris'],
    lines: [
      { from: 'boris', text: 'Привет! Ты не забыла у меня термос?' },
      { from: 'anna', text: 'Забыла 🙈 Синий?' },
      { from: 'boris', text: 'Он самый. Завезу в четверг, буду рядом.' },
      { from: 'anna', text: 'Спасибо! Тогда с меня кофе.', reactions: { boris: '☕' } },
      { from: 'boris', text: 'Договорились. В шесть удобно?', after: 2 * HOURS },
      { from: 'anna', text: 'Да, в шесть у входа.' },
      { from: 'boris', text: 'Я на месте', after: 2 * DAYS },
    ],
  },
  {
    between: ['anna', 'vera'],
    lines: [
      { from: 'vera', text: 'Посоветуй, что почитать в дороге?' },
      { from: 'anna', text: 'Что-нибудь лёгкое или наоборот?' },
      { from: 'vera', text: 'Лёгкое, но не глупое.' },
      {
        from: 'anna',
        text: 'Тогда рассказы Чехова. Каждый ровно на одну станцию метро.',
        reactions: { vera: '😂' },
      },
      { from: 'vera', text: 'Беру! А фотографии с холма пришлёшь?', after: 1 * DAYS },
      {
        from: 'anna',
        text: 'Вот самая удачная',
        picture: { name: 'Холм.png', view: { ...NOON, sun: [0.72, 0.2] } },
      },
      { from: 'vera', text: 'Спасибо, распечатаю для мамы.' },
    ],
  },
  {
    between: ['anna', 'gleb'],
    lines: [{ from: 'gleb', text: 'Складываю сюда все фотографии с прогулок.' }, ...WALKS],
  },
  {
    between: ['boris', 'dasha'],
    lines: [
      { from: 'dasha', text: 'Борис, ты завтра на машине?' },
      { from: 'boris', text: 'Да, подвезти?' },
      { from: 'dasha', text: 'Если не трудно, к девяти.' },
      { from: 'boris', text: 'Заеду без пятнадцати.' },
    ],
  },
];
