/*
 * Runs a ZoomStage without a page: a stage gets a viewport and a loaded picture, its zooming and
 * panning methods are called, and the resulting scale, offset and mode are read from its store.
 * The expected numbers follow from the fit scale, which the sizes passed to stageOf() determine.
 */
import { expect, test } from 'vitest';
import { ZoomStage } from './zoom-stage';

function stageOf(width: number, height: number, viewport = { width: 1000, height: 800 }): ZoomStage {
  const stage = new ZoomStage({});
  stage.measured(viewport);
  stage.pictureLoaded({ width, height });
  return stage;
}

const scaleOf = (stage: ZoomStage) => stage.state.getState().scale;

test('zooms in steps, from the whole picture up to five times its size', () => {
  const stage = stageOf(2000, 1000);
  const percents = Array.from({ length: 5 }, () => {
    stage.zoom(1);
    return Math.round(scaleOf(stage) * 100);
  });
  // The fit scale is min(1, 1000 / 2000, 800 / 1000) = 0.5, and each step multiplies by 1.25:
  // 0.625, 0.781, 0.977 and so on.
  expect(percents).toEqual([63, 78, 98, 122, 153]);
  stage.scaleTo(4.5);
  // 4.5 * 1.25 would be 5.625, so the upper limit cuts it to 5.
  stage.zoom(1);
  expect([scaleOf(stage), stage.canZoomIn]).toEqual([5, false]);
  stage.scaleTo(0);
  expect([scaleOf(stage), stage.canZoomOut]).toEqual([0.1, false]);
  // Fits at 1000 / 20000 = 0.05, which is below the usual minimum of 0.1 and so becomes the lower
  // limit itself.
  const huge = stageOf(20_000, 100);
  huge.scaleTo(0);
  expect([scaleOf(huge), huge.canZoomOut]).toEqual([0.05, false]);
});

test('a double tap shows the full size around the finger, and the whole picture again', () => {
  const stage = stageOf(2000, 1000);
  // With a fit of 0.5 the point is multiplied by 1 - 1 / 0.5 = -1, which gives the offset (-100,
  // -50).
  stage.toggle({ x: 100, y: 50 });
  expect(stage.state.getState()).toMatchObject({ scale: 1, offset: { x: -100, y: -50 }, mode: 'actual' });
  stage.toggle({ x: 0, y: 0 });
  expect(stage.isAtFit).toBe(true);
  // A small picture is already whole at scale 1, so there is no larger size to toggle to.
  const small = stageOf(100, 100);
  small.toggle({ x: 10, y: 10 });
  expect(small.state.getState()).toMatchObject({ scale: 1, mode: 'fit' });
});

test('a picture is moved no further than its edges, also when the window changes', () => {
  const stage = stageOf(2000, 600);
  expect(stage.canPan).toBe(false);
  stage.showActualSize();
  stage.pan(-900, 300);
  // At full size x may move by (2000 - 1000) / 2 = 500; the height of 600 fits into 800, so y
  // stays 0.
  expect(stage.state.getState().offset).toEqual({ x: -500, y: 0 });
  // The wider window leaves only (2000 - 1800) / 2 = 100, and the old offset is cut to that
  // without another pan.
  stage.measured({ width: 1800, height: 800 });
  expect(stage.state.getState().offset).toEqual({ x: -100, y: 0 });
  stage.showWhole();
  // In the mode 'fit' the scale is derived anew from each viewport: 500 / 2000 = 0.25.
  stage.measured({ width: 500, height: 800 });
  expect(scaleOf(stage)).toBe(0.25);
});

test('a pinch that ends near the whole picture shows the whole', () => {
  const stage = stageOf(500, 500);
  // The fit is 1 here. 0.98 is 0.02 away and stays, while 0.995 lies within the tolerance of 0.01
  // and snaps.
  stage.scaleTo(0.98);
  stage.settle();
  expect(stage.state.getState().mode).toBe('custom');
  stage.scaleTo(0.995);
  stage.settle();
  expect(stage.state.getState().mode).toBe('fit');
});
