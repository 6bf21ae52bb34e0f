/*
 * Fills the demonstration with silent users by writing rows directly, without a request for each.
 * addCrowd creates the accounts and returns their ids, joinAll makes those ids members of a
 * community, and giveRole hands a role to some of them, so they are called in that order. Names
 * are computed from a running number and not drawn at random, which keeps them distinct.
 */
import { randomUUID } from 'node:crypto';
import { DAY, HOUR } from '../core/time';
import type { Service } from '../service';

const WOMEN = `Алиса alisa, Валентина valentina, Варвара varvara, Виктория viktoria, Галина galina, Дина dina, Евгения evgenia,
  Елена elena, Жанна zhanna, Зоя zoya, Инна inna, Ирина irina, Кира kira, Ксения ksenia, Лариса larisa, Лидия lidia,
  Марина marina, Мария maria, Нина nina, Ольга olga, Полина polina, София sofia, Тамара tamara, Юлия yulia`;
const MEN = `Алексей alexey, Антон anton, Артём artem, Вадим vadim, Валерий valery, Виктор viktor, Владимир vladimir,
  Георгий georgy, Даниил daniil, Денис denis, Егор egor, Захар zakhar, Иван ivan, Игорь igor, Кирилл kirill, Лев lev,
  Максим maxim, Никита nikita, Олег oleg, Павел pavel, Роман roman, Сергей sergey, Тимур timur, Фёдор fedor`;
const SURNAMES = `Алексеев alexeev, Андреев andreev, Баранов baranov, Белов belov, Беляев belyaev, Борисов borisov,
  Васильев vasilyev, Виноградов vinogradov, Воробьёв vorobyov, Гусев gusev, Давыдов davydov, Егоров egorov,
  Ершов ershov, Жуков zhukov, Зайцев zaytsev, Захаров zakharov, Иванов ivanov, Ильин ilyin, Калинин kalinin,
  Киселёв kiselyov, Козлов kozlov, Комаров komarov, Королёв korolyov, Кузнецов kuznetsov, Кузьмин kuzmin,
  Лебедев lebedev, Макаров makarov, Медведев medvedev, Миронов mironov, Михайлов mikhaylov, Морозов morozov,
  Никитин nikitin, Новиков novikov, Павлов pavlov, Петров petrov, Поляков polyakov, Попов popov, Романов romanov,
  Семёнов semyonov, Смирнов smirnov, Соловьёв solovyov, Сорокин sorokin, Степанов stepanov, Тарасов tarasov,
  Фёдоров fyodorov, Филиппов filippov, Фролов frolov, Яковлев yakovlev`;

/**
 * Splits at commas and then at white space, so line breaks inside the lists do no harm, but each
 * entry must be exactly a name and its Latin spelling.
 */
const pairs = (text: string) => text.split(',').map((pair) => pair.trim().split(/\s+/) as [string, string]);
const FIRST_NAMES = [
  ...pairs(WOMEN).map(([name, latin]) => ({ name, latin, ending: 'а' })),
  ...pairs(MEN).map(([name, latin]) => ({ name, latin, ending: '' })),
];
const LAST_NAMES = pairs(SURNAMES);

/**
 * Users who only fill the lists, written directly into the tables. They have no password, so nobody can sign in as one
 * of them. After a few thousand the names repeat, with a number.
 */
export function addCrowd({ database }: Service, count: number, now: number): string[] {
  // 48 first names times 48 surnames give 2304 different pairs.
  const total = FIRST_NAMES.length * LAST_NAMES.length;
  const known = database.get<{ count: number }>('SELECT count(*) AS count FROM users')?.count ?? 0;
  return database.write(() =>
    Array.from({ length: count }, (_, index) => {
      // Continues from the number of users already stored, so a second crowd does not start again
      // with the names of the first.
      const number = known + index;
      const round = Math.floor(number / FIRST_NAMES.length);
      const first = FIRST_NAMES[number % FIRST_NAMES.length] as (typeof FIRST_NAMES)[number];
      // Both lists have 48 entries, so without the shift by round each first name would always
      // meet the same surname. Number 50 has round 1 and takes first name 2 and surname 3, which
      // gives varvara.belova; number 2354 lands on the same pair and becomes varvara.belova1.
      const [lastName, lastLatin] = LAST_NAMES[(number + round) % LAST_NAMES.length] as [string, string];
      const repeat = number >= total ? Math.floor(number / total) : '';
      // The ending is Cyrillic and belongs to the displayed surname, so the username adds a Latin
      // letter for women instead.
      const username = `${first.latin}.${lastLatin}${first.ending && 'a'}${repeat}`;
      const id = randomUUID();
      database.run(
        `INSERT INTO users
           (id, email, emailKey, passwordHash, name, username, usernameKey, firstName, lastName, lastSeenAt, createdAt)
         VALUES (?1, ?2, ?2, '', ?3, ?4, ?4, ?3, ?5, ?6, ?7)`,
        id,
        `${username}@crowd.example`,
        first.name,
        username,
        lastName + first.ending,
        now - ((number * 37) % 400) * HOUR,
        now - 60 * DAY,
      );
      return id;
    }),
  );
}

/** Adds them directly, as if each had accepted an invitation. */
export function joinAll({ database, clock }: Service, communityId: string, userIds: readonly string[]): void {
  database.write(() => {
    for (const userId of userIds) {
      database.run(
        'INSERT INTO communityMembers (communityId, userId, joinedAt) VALUES (?, ?, ?)',
        communityId,
        userId,
        clock(),
      );
    }
    // Renewed once for the whole batch, because these rows do not pass through the service's
    // requests. giveRole does the same.
    database.run('UPDATE communities SET stamp = ? WHERE id = ?', randomUUID(), communityId);
  });
}

/**
 * Expects users who have already joined; both callers pass slices of the crowd they gave to
 * joinAll.
 */
export function giveRole(
  { database }: Service,
  communityId: string,
  roleId: string,
  userIds: readonly string[],
) {
  database.write(() => {
    for (const userId of userIds) {
      database.run(
        'INSERT INTO communityRoleHolders (communityId, userId, roleId) VALUES (?, ?, ?)',
        communityId,
        userId,
        roleId,
      );
    }
    database.run('UPDATE communities SET stamp = ? WHERE id = ?', randomUUID(), communityId);
  });
}
