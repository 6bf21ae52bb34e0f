/** The smallest windows, which show one thing at a time and are used with a thumb. */
export const PHONE_LAYOUT = '(max-width: 600px), (max-height: 479px) and (max-width: 900px)';

export const isPhoneLayout = (): boolean => matchMedia(PHONE_LAYOUT).matches;

/** There, the keyboard on the screen hides what is above the text field. */
export const hasScreenKeyboard = (): boolean => isPhoneLayout() && matchMedia('(pointer: coarse)').matches;
