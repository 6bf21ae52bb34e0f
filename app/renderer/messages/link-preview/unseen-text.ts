/** Instead of details that only the service knows. */
export const UNSEEN_TEXT =
  'Покажем актуальные сведения по вашему нажатию. Nadri получит запрос к этой ссылке.';
