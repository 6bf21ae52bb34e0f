/*
 * Describes the two communities of the demonstration: a cycling club with roles, channels and
 * written conversations, and a large city community in which the friends are only members. Nearly
 * all of it is literal data, and only the messages about rides are computed. People, roles and
 * channels refer to each other by key or by name, and the types check just the keys of the people.
 * Pictures are given as functions or as landscapes, so nothing is painted while the module loads.
 */
import type { CommunityPermission } from '@nadri/shared/communities/permissions';
import type { Line, Person, PersonName } from './conversations';
import { type Landscape, paintAvatar, paintLandscape } from './pictures';

/** Members of the club who write messages, besides the five friends. */
export const CLUB_PEOPLE = {
  timofey: {
    username: 'timofey',
    firstName: 'Тимофей',
    lastName: 'Рощин',
    avatar: () => paintAvatar([178, 84, 60], [244, 190, 120]),
  },
  ulyana: {
    username: 'ulyana',
    firstName: 'Ульяна',
    lastName: 'Верещагина',
    avatar: () => paintAvatar([40, 120, 120], [200, 226, 190]),
  },
  mark: {
    username: 'mark',
    firstName: 'Марк',
    lastName: 'Левитин',
    avatar: () => paintAvatar([70, 74, 96], [170, 178, 200]),
  },
  asya: {
    username: 'asya',
    firstName: 'Ася',
    lastName: 'Полевая',
    avatar: () => paintAvatar([196, 90, 130], [250, 210, 190]),
  },
} satisfies Record<string, Person>;

/**
 * Includes the friends, so one line type serves all who write. A misspelled key fails to compile.
 */
export type ClubPersonName = PersonName | keyof typeof CLUB_PEOPLE;
type ClubLine = Line<ClubPersonName>;

/**
 * Delays between lines are counted in minutes, so an hour is 60. The HOUR and MINUTE of core/time
 * belong to the service's clock and don't fit here.
 */
const HOURS = 60;
/**
 * Comes to 1440 minutes; a line with 6 * DAYS follows 8640 minutes after the one before it.
 */
const DAYS = 24 * HOURS;

/**
 * Used twice, for the club's own picture and for the photo that ulyana posts from the shore.
 */
const COAST: Landscape = {
  sky: [72, 132, 190],
  horizon: [232, 220, 190],
  hills: [60, 92, 70],
  sun: [0.56, 0.24],
  hasLake: true,
};
/**
 * Has no lake. It serves as the photo that asya posts and, with another sun, as the picture of the
 * city community.
 */
const FOREST: Landscape = {
  sky: [120, 164, 190],
  horizon: [226, 232, 206],
  hills: [34, 76, 52],
  sun: [0.2, 0.3],
};

export interface ClubRole {
  /**
   * A channel's onlyFor refers to a role by this name. Both are plain strings that the compiler
   * doesn't compare, so a renamed role has to be changed in both places.
   */
  name: string;
  color: string | null;
  /**
   * May be empty, as for the newcomers and the mechanics, whose roles then serve only as labels
   * and for mentions.
   */
  permissions: CommunityPermission[];
  mentionable: boolean;
  /**
   * People who are named here by key; silent members are counted apart from them.
   */
  holders: ClubPersonName[];
  /** How many of the silent members hold it too. */
  crowd: number;
}

export interface ClubChannel {
  name: string;
  /**
   * Left out for a text channel. The voice channel in which CONVERSATION takes place is found by
   * its name, so that name has to stay the same in both.
   */
  type?: 'voice';
  /** Only holders of the role may do this here. */
  onlyFor?: { role: string; permission: CommunityPermission };
  /**
   * Pins the channel itself. A single message is pinned by the isPinned of its line.
   */
  isPinned?: boolean;
  isMuted?: boolean;
  /** The friends have unread messages here. */
  isUnread?: boolean;
  /**
   * Left out for the voice channels. In order of time, each line being placed after the one before
   * it.
   */
  lines?: ClubLine[];
}

/** Everyone posts how far they rode: a large number of short messages. */
function rides(): ClubLine[] {
  // The order matters for the formula below, which steps through this list by position.
  const riders: ClubPersonName[] = ['timofey', 'ulyana', 'mark', 'asya', 'gleb'];
  const places = [
    'Токсово и обратно',
    'вокруг Кавголовского озера',
    'по набережным до залива',
    'Сестрорецк, берегом',
    'Павловский парк, очень неспешно',
    'Комарово, ветер в лицо всю дорогу',
    'на работу и с работы',
    'Шуваловский парк после дождя',
    'Кронштадт по дамбе',
    'Орехово, грунтовка подсохла',
    'до дачи с арбузом в корзине',
  ];
  // Computed without chance, so each run gives the same 124 messages. Message 0 is from timofey
  // with 12 km, 120 minutes after the previous line; message 1 is from asya with 12 + 29 = 41 km
  // after 120 + 53 = 173 minutes. Distances stay within 12 to 82 km and delays within 120 to 289
  // minutes. The rider moves on by 3 places, or by 4 at every seventh message, so nobody writes
  // twice in a row. Steps of 4 through 11 places use each place once before one returns. The cast
  // is sound because the remainder is a valid position.
  return Array.from({ length: 124 }, (_, index) => ({
    from: riders[(index * 3 + Math.floor(index / 7)) % riders.length] as ClubPersonName,
    text: `${12 + ((index * 29) % 71)} км, ${places[(index * 4) % places.length]}`,
    after: 2 * HOURS + ((index * 53) % 170),
  }));
}

/**
 * The literals are checked with satisfies and then widened with as, so that code which walks
 * through the channels can read optional fields such as isMuted that most of them lack. The
 * numbers have to agree with the texts: 42 silent members, four club people and five friends make
 * 51, and a message among the organizers says that there are more than fifty. The silent holders
 * of roles add up to 12 + 3 + 2 + 0 = 17, which fits into the 42 even if nobody holds two roles.
 * Where a line has answers: 1, it replies to the line right before it.
 */
export const CLUB = {
  name: 'Велоклуб «Спица»',
  description:
    'Катаемся по Петербургу и области круглый год: спокойные прогулки по будням, длинные маршруты по выходным.',
  // The same landscape appears again as a photo in the channel for routes, so a change to COAST
  // shows in both.
  avatar: () => paintLandscape(COAST),
  crowd: 42,
  roles: [
    { name: 'Новичок', color: '#5b8def', permissions: [], mentionable: true, holders: ['dasha'], crowd: 12 },
    {
      name: 'Механик',
      color: '#d9822b',
      permissions: [],
      mentionable: true,
      holders: ['gleb', 'mark'],
      crowd: 3,
    },
    {
      name: 'Ведущий',
      color: '#2f9e6e',
      permissions: ['MANAGE_MESSAGES', 'MOVE_MEMBERS'],
      mentionable: true,
      holders: ['timofey', 'ulyana'],
      crowd: 2,
    },
    {
      name: 'Модератор',
      color: '#b5487a',
      permissions: ['MANAGE_MEMBERS', 'MANAGE_MESSAGES', 'MANAGE_ROLES', 'MUTE_MEMBERS', 'MOVE_MEMBERS'],
      mentionable: false,
      holders: ['boris'],
      crowd: 0,
    },
  ] satisfies ClubRole[] as ClubRole[],
  administrators: ['vera'] satisfies ClubPersonName[] as ClubPersonName[],
  /** The channels that every new community has. They are in no category. */
  welcome: [
    { from: 'anna', text: 'Добро пожаловать! Расскажите, на чём катаетесь и откуда обычно стартуете.' },
    { from: 'timofey', text: 'Гревел, Петроградка. Готов водить длинные маршруты.' },
    { from: 'asya', text: 'Складной, Купчино. Катаюсь медленно и с остановками на кофе ☕' },
    { from: 'mark', text: 'Шоссер и полный гараж запчастей.', reactions: { gleb: '🔧', anna: '❤️' } },
    { from: 'dasha', text: 'А можно с прокатным велосипедом?', after: 1 * DAYS },
    { from: 'ulyana', text: 'Конечно! Половина клуба так начинала.', answers: 1, reactions: { dasha: '🎉' } },
    { from: 'boris', text: 'Напоминаю: шлем на групповых поездках обязателен.', after: 2 * DAYS },
    { from: 'vera', text: 'И фонари, в девять уже темно.' },
    { from: 'anna', text: 'В четверг вечерняя прогулка по набережным, встречаемся в семь.', after: 1 * DAYS },
    { from: 'asya', text: 'Буду!' },
    { from: 'mark', text: 'И я, захвачу насос.' },
    { from: 'gleb', text: 'Опоздаю минут на десять, не уезжайте без меня.' },
  ] satisfies ClubLine[] as ClubLine[],
  categories: [
    {
      name: 'Клуб',
      channels: [
        {
          name: 'объявления',
          onlyFor: { role: 'Ведущий', permission: 'SEND_MESSAGES' },
          lines: [
            {
              from: 'timofey',
              text: '**Открытие сезона**\n\nСуббота, 10:00, Елагин остров. 35 км в спокойном темпе, в конце чай и пирог.',
              isPinned: true,
              reactions: { anna: '🎉', boris: '👍', vera: '👍', dasha: '❤️' },
            },
            {
              from: 'ulyana',
              text: 'Воскресный выезд переносится на час позже: обещают дождь до полудня.',
              after: 6 * DAYS,
            },
          ],
        },
        {
          name: 'организаторы',
          onlyFor: { role: 'Модератор', permission: 'VIEW_CHANNEL' },
          lines: [
            { from: 'anna', text: 'Нас уже больше пятидесяти. Делим субботнюю группу на две?' },
            { from: 'boris', text: 'Давно пора. Быстрые с Тимофеем, остальные с Ульяной.' },
            { from: 'anna', text: 'Договорились, объявим в пятницу.' },
          ],
        },
      ],
    },
    {
      name: 'Покатушки',
      channels: [
        {
          name: 'маршруты',
          isPinned: true,
          isUnread: true,
          lines: [
            { from: 'timofey', text: 'Собираю мнения: дамба до Кронштадта или Комарово берегом?' },
            { from: 'vera', text: 'Комарово! Там сосны.' },
            { from: 'mark', text: 'По дамбе ветер, зато ровно.' },
            {
              from: 'ulyana',
              text: 'Проехала вчера берегом, вот такие виды',
              after: 20 * HOURS,
              picture: { name: 'Берег залива.png', view: COAST },
              reactions: { anna: '😍', vera: '😍', dasha: '🔥' },
            },
            { from: 'anna', text: 'Убедила. Комарово в это воскресенье.' },
            { from: 'timofey', text: 'Трек готов: 62 км, из них 9 по грунту.', after: 3 * HOURS },
            { from: 'asya', text: 'Где будет кофе?' },
            { from: 'timofey', text: 'На сороковом километре, место проверенное.', answers: 1 },
          ],
        },
        { name: 'километры', isUnread: true, lines: rides() },
        {
          name: 'фото',
          lines: [
            { from: 'asya', text: 'Утро, ни одной машины', picture: { name: 'Утро.png', view: FOREST } },
            { from: 'gleb', text: 'Это где такая красота?' },
            { from: 'asya', text: 'Сразу за Орехово.', answers: 1 },
          ],
        },
        { name: 'В пути', type: 'voice' },
      ],
    },
    {
      name: 'Мастерская',
      channels: [
        {
          name: 'ремонт',
          lines: [
            { from: 'dasha', text: 'Цепь щёлкает на третьей передаче. Это страшно?' },
            {
              from: 'mark',
              text: 'Нет, подтянуть трос на пол-оборота. Барабанчик у переключателя, против часовой.',
            },
            {
              from: 'dasha',
              text: 'Помогло!!! Спасибо!',
              after: 1 * HOURS,
              reactions: { mark: '🔧', gleb: '👏' },
            },
            { from: 'gleb', text: 'Смажь ещё, раз уж руки грязные.' },
          ],
        },
        {
          name: 'барахолка',
          isMuted: true,
          lines: [
            { from: 'mark', text: 'Отдам детское кресло, крепится на багажник.' },
            { from: 'ulyana', text: 'Ищу педали-контакты, можно потёртые.', after: 1 * DAYS },
          ],
        },
        { name: 'Верстак', type: 'voice' },
      ],
    },
    { name: 'Архив', channels: [] },
  ] satisfies { name: string; channels: ClubChannel[] }[] as { name: string; channels: ClubChannel[] }[],
};

/** Who talks in the club while the demonstration runs. */
export const CONVERSATION = {
  channel: 'В пути',
  people: {
    timofey: {},
    asya: {},
    mark: { serverMuted: true },
  } satisfies Partial<Record<ClubPersonName, object>>,
  sharesScreen: 'timofey',
};

/** A large community in which the friends are only members. */
export const CITY = {
  name: 'Открытый город',
  description: 'Лекции, прогулки и субботники: что происходит в городе и как к этому присоединиться.',
  // The sun comes after the spread and so replaces the one of FOREST, whose own object stays
  // unchanged for the photo in the club.
  avatar: () => paintLandscape({ ...FOREST, sun: [0.7, 0.16] }),
  crowd: 2000,
  owner: 'ulyana' satisfies ClubPersonName as ClubPersonName,
  roles: [
    { name: 'Волонтёр', color: '#3a9d5d', crowd: 240 },
    { name: 'Экскурсовод', color: '#8a63d2', crowd: 35 },
    { name: 'Команда', color: '#d1495b', crowd: 8 },
  ],
  categories: {
    События: ['лекции', 'прогулки', 'субботники', 'кино-под-открытым-небом'],
    Районы: ['центр', 'петроградка', 'васильевский', 'выборгская-сторона', 'юг'],
    Разговоры: ['книги', 'архитектура', 'дворы-и-коты', 'вопросы'],
  },
  lines: [
    {
      from: 'ulyana',
      text: 'В субботу прогулка по дворам-колодцам. Сбор в полдень, пройдём километров пять.',
    },
    { from: 'asya', text: 'А с собакой можно?' },
    { from: 'ulyana', text: 'Нужно!', reactions: { anna: '🐕', vera: '❤️' } },
  ] satisfies ClubLine[] as ClubLine[],
};
