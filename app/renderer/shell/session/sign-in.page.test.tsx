/*
 * Drives the rendered sign-in screen as a user would, with the page services and the health check
 * replaced by mocks. A shared helper fills in the whole registration form, and the registration
 * tests start from there, while the sign-in test renders the screen itself. The assertions look at
 * the arguments the services received as well as at the text, focus and boxes on screen.
 */
import { ApiError } from '@nadri/api-client';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { AuthScreen } from './sign-in';

/**
 * Vitest lifts vi.mock above the imports, so the object its factory returns has to be created in
 * vi.hoisted to exist by then.
 */
const services = vi.hoisted(() => ({
  authApi: { login: vi.fn(), register: vi.fn(), getLegalCatalog: vi.fn() },
  platformAdapter: { saveSession: vi.fn(), openExternal: vi.fn() },
}));
vi.mock('../../core/page-services', () => services);
// The hook is a plain function, not a mock, so resetAllMocks leaves it reporting 'connected' and
// the disconnected notice stays out of these tests.
vi.mock('./server-health', () => ({ useServerHealth: () => ({ status: 'connected', check: vi.fn() }) }));

const documents = ['terms', 'personal-data-consent', 'privacy-policy'].map((code) => ({
  code,
  versionedUrl: `https://nadri.example/legal/${code}/1.1`,
}));

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Set again before each test because the reset afterwards removes it; without a promise here,
  // opening the registration form would fail on .then.
  services.authApi.getLegalCatalog.mockResolvedValue({ documents });
});
afterEach(() => {
  cleanup();
  vi.resetAllMocks();
});

const field = (label: string) => screen.getByLabelText(label);
const button = (name: string) => screen.getByRole('button', { name });

/**
 * Leaves a form that is ready to submit: equal passwords, both consents ticked and the catalog
 * loaded. The submit button stays disabled until the last two hold.
 */
async function fillRegistration() {
  const user = userEvent.setup();
  const onAuthSuccess = vi.fn().mockResolvedValue(undefined);
  render(<AuthScreen onAuthSuccess={onAuthSuccess} />);
  await user.click(button('Создать аккаунт'));
  await user.type(field('Имя'), 'Анна');
  await user.type(field('Электронная почта'), 'anna@nadri.example');
  await user.type(field('Пароль'), 'secret');
  await user.type(field('Повторите пароль'), 'secret');
  for (const box of screen.getAllByRole('checkbox')) await user.click(box);
  return { user, onAuthSuccess };
}

it('repeats a failed registration under its id, and an edited one under another', async () => {
  const { user, onAuthSuccess } = await fillRegistration();
  services.authApi.register.mockRejectedValue(new ApiError('Почта занята', 409));
  await user.click(button('Зарегистрироваться'));
  expect((await screen.findAllByText('Почта занята')).length).toBeGreaterThan(0);
  // Deletes the last letter and types it again, so 'secret' is back. The confirmation is not part
  // of the request, so the second attempt must keep the first id.
  await user.type(field('Повторите пароль'), '{Backspace}t');
  await user.click(button('Зарегистрироваться'));
  // The e-mail is sent to the service, so this one letter must lead to a new id on the third
  // attempt.
  await user.type(field('Электронная почта'), 'x');
  services.authApi.register.mockResolvedValue({
    accessToken: 'access',
    refreshToken: 'refresh',
    verificationEmailSent: false,
  });
  await user.click(button('Зарегистрироваться'));

  // The request id is the fifth argument of register, and the accepted document codes are the
  // fourth.
  const ids = services.authApi.register.mock.calls.map((call) => call[4]);
  expect(ids[1]).toBe(ids[0]);
  expect(ids[2]).not.toBe(ids[0]);
  expect(services.authApi.register.mock.calls[0]?.[3]).toEqual(['terms', 'personal-data-consent']);
  expect(services.platformAdapter.saveSession).toHaveBeenCalledWith('access', 'refresh');
  expect(onAuthSuccess).toHaveBeenCalledWith('access', false);
});

it('sends nothing while the passwords differ, and leads to the repeated one', async () => {
  const { user } = await fillRegistration();
  // Makes the confirmation 'secretx' against the password 'secret'.
  await user.type(field('Повторите пароль'), 'x');
  await user.click(button('Зарегистрироваться'));
  expect(screen.getByText('Пароли не совпадают.')).toBeTruthy();
  expect(document.activeElement).toBe(field('Повторите пароль'));
  expect(services.authApi.register).not.toHaveBeenCalled();
});

it('opens a document without touching its box', async () => {
  const { user } = await fillRegistration();
  await user.click(screen.getByRole('link', { name: 'Открыть согласие' }));
  expect(services.platformAdapter.openExternal).toHaveBeenCalledWith(documents[1]?.versionedUrl);
  expect(screen.getAllByRole<HTMLInputElement>('checkbox').every((box) => box.checked)).toBe(true);
});

it('signs in once for two quick submits', async () => {
  const user = userEvent.setup();
  const onAuthSuccess = vi.fn().mockResolvedValue(undefined);
  // The promise executor runs at once and puts the real resolver here, so the test decides when
  // the login ends.
  let answer = (_tokens: object) => {};
  services.authApi.login.mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  render(<AuthScreen onAuthSuccess={onAuthSuccess} sessionMessage="Сессия истекла. Войдите снова" />);
  expect(screen.getByText('Сессия истекла. Войдите снова')).toBeTruthy();
  await user.type(field('Электронная почта'), 'anna@nadri.example');
  // The first Enter leaves the login pending, so the second arrives while it is still under way;
  // the answer is given only after both.
  await user.type(field('Пароль'), 'secret{Enter}{Enter}');
  answer({ accessToken: 'access', refreshToken: 'refresh' });
  await waitFor(() => expect(onAuthSuccess).toHaveBeenCalledWith('access'));
  expect(services.authApi.login).toHaveBeenCalledTimes(1);
});
