/** Throws dice with any number of sides, from 0 up: the same ones for the same seed. */
export function playDice(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}
