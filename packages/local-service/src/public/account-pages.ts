/*
 * Serves two small pages for confirming an email address and for setting a new password. The pages
 * are built from constant HTML helpers, and one inline script sends their forms as JSON and shows
 * the result beside the button.
 */
import type { FastifyInstance } from 'fastify';
import { sendPage } from './page';

/**
 * The browser checks the length before the script's submit handler runs.
 */
const PASSWORD_FIELD = 'type="password" autocomplete="new-password" minlength="8"';

/** Where the codes of mails are entered. Each form sends its fields to the path of its action. */
export function registerAccountPages(http: FastifyInstance): void {
  const everybody = { config: { public: true } };
  http.get('/verify-email', everybody, async (_request, reply) =>
    sendPage(reply, 'Подтверждение почты', [
      form('/auth/verify-email', 'Подтвердить почту', 'Почта подтверждена.', [CODE]),
      SCRIPT,
    ]),
  );
  http.get('/new-password', everybody, async (_request, reply) =>
    sendPage(reply, 'Новый пароль', [
      '<p>Забыли пароль? Мы отправим код на почту вашего аккаунта.</p>',
      form('/auth/request-password-reset', 'Отправить код', 'Если такой аккаунт есть, код уже в его почте.', [
        field('Электронная почта', 'email', 'type="email" autocomplete="username"'),
      ]),
      '<p>Новый пароль завершит все сеансы. Зашифрованная переписка на ваших устройствах останется.</p>',
      form('/auth/reset-password', 'Сменить пароль', 'Пароль изменён. Войдите в Nadri с новым паролем.', [
        CODE,
        field('Новый пароль, от 8 символов', 'newPassword', PASSWORD_FIELD),
      ]),
      SCRIPT,
    ]),
  );
}

/**
 * The arguments are inserted unescaped, so they must already be valid HTML.
 */
const field = (label: string, name: string, attributes: string) =>
  `<p><label>${label}<br><input name="${name}" required ${attributes}></label></p>`;

/**
 * The script recognizes this field by its name and trims it, because codes are often pasted with
 * spaces: " abc " is sent as "abc". Passwords are sent exactly as typed.
 */
const CODE = field('Код из письма', 'token', 'autocomplete="one-time-code" spellcheck="false"');

/**
 * The script reads the action as its target and data-done as the success message, which must not
 * contain double quotes.
 */
const form = (path: string, button: string, done: string, fields: string[]) =>
  `<form action="${path}" method="post" data-done="${done}">
${fields.join('\n')}
<p><button>${button}</button> <output></output></p>
</form>`;

/**
 * Has to come after the forms in a page, since it only binds those that exist when it runs. The
 * button is disabled during a request to prevent a second submission, and the fields are cleared
 * only on success, so a failed attempt can be corrected.
 */
const SCRIPT = `<script>
for (const form of document.forms) {
  const [button, output] = form.querySelectorAll('button, output');
  form.onsubmit = async (event) => {
    event.preventDefault();
    button.disabled = true;
    output.value = '';
    const fields = [...new FormData(form)].map(([name, value]) => [name, name === 'token' ? value.trim() : value]);
    try {
      const response = await fetch(form.getAttribute('action'), {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(Object.fromEntries(fields)),
      });
      if (response.ok) form.reset();
      output.value = response.ok ? form.dataset.done : (await response.json()).message;
    } catch {
      output.value = 'Не удалось связаться с сервером. Попробуйте ещё раз.';
    }
    button.disabled = false;
  };
}
</script>`;
