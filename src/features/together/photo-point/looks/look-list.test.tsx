/*
 * Draws every look once to prove that the pictures it names exist. For each style the preference
 * is saved first, then the look's backdrops and art are rendered in one screen together with the
 * parts that draw pictures of their own. A missing picture throws during the render, so the test
 * needs no snapshot and checks only that nothing is thrown.
 */
import { render } from '@testing-library/react';
import { afterAll, expect, test } from 'vitest';
import { createKeptRecord } from '@/basics/use-part';
import { PhotoPointLobby } from '../lobby/lobby';
import { photoPointPreference, photoPointStyles } from '../look/appearance';
import { photoPointArt } from '../look/art';
import { PhotoPointChoice, PhotoPointFrame } from '../look/controls';
import { PhotoPointScreen } from '../look/surface';
import { PhotoPointTitle } from '../look/title';
import { Loupe } from '../photo/loupe';
import { PhotoPointOutcome } from '../photo/outcome';
import { PhotoPointUnavailablePanel } from '../photo/unavailable';
import { photoPointLooks } from './look-list';

const nothing = () => {};

// The preference outlives each case: without this the last style would stay chosen after the
// tests.
afterAll(() => photoPointPreference.save('auto'));

test.each(photoPointStyles)('the look “%s” has all its pictures', async style => {
  // None of the components below is handed a style, so it has to be saved before they are drawn.
  await photoPointPreference.save(style);
  const { backdrops, sheet, forward } = photoPointLooks[style];
  const draw = () =>
    render(
      <PhotoPointScreen stage="lobby" title="" onClose={nothing}>
        {backdrops.page}
        {backdrops.photo}
        {backdrops.forward}
        {sheet?.list}
        {forward.headerArt}
        {forward.footArt}
        <PhotoPointTitle title="" />
        <PhotoPointLobby
          title=""
          choices={[]}
          selected={[]}
          onChange={nothing}
          disabled={false}
          pending={false}
          error=""
          canNext={false}
          onNext={nothing}
        />
        <PhotoPointChoice id="" label="" hint="" icon="camera" run={nothing} selected />
        <PhotoPointUnavailablePanel />
        <PhotoPointOutcome
          number={1}
          description=""
          thumbnail={() => null}
          disabled={false}
          isHeldUp={false}
          onForward={nothing}
        />
        <PhotoPointFrame>
          <Loupe moving={createKeptRecord({ x: 0, y: 0 })} photo={{ width: 100, height: 100 }} number={1}>
            {null}
          </Loupe>
        </PhotoPointFrame>
      </PhotoPointScreen>,
    );
  // One that isn't there fails where it is drawn.
  expect(draw).not.toThrow();
  // The sample is asked for by name, apart from the render above.
  expect(() => photoPointArt(`${style}-sample`)).not.toThrow();
});
