type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

function isControl(target: EventTarget | null): target is Control {
  return target instanceof HTMLElement && 'setCustomValidity' in target;
}

/** What a form says of a field that keeps it from being sent; undefined leaves it to the page engine. */
function textFor({ type, validity }: Control): string | undefined {
  if (validity.valueMissing) return type === 'checkbox' ? 'Установите этот флажок.' : 'Заполните это поле.';
  if (validity.typeMismatch && type === 'email') return 'Введите адрес электронной почты.';
  return undefined;
}

/** The page engine speaks only the languages it was installed with, mostly English. */
export function installFormTexts(): void {
  document.addEventListener(
    'invalid',
    ({ target }) => {
      if (!isControl(target)) return;
      target.setCustomValidity('');
      target.setCustomValidity(textFor(target) ?? '');
    },
    { capture: true },
  );
  // The text itself counts as an error until it is taken back.
  document.addEventListener('input', ({ target }) => isControl(target) && target.setCustomValidity(''), {
    capture: true,
  });
}
