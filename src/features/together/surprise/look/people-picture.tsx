import type { ComponentProps } from 'react';
import { RolesGlyph } from './glyph';
import { RolesArt } from './pictures';

type PeoplePictureProps = Pick<ComponentProps<typeof RolesArt>, 'resizeMode'> & {
  kind: string | undefined;
  size: readonly [width: number, height: number];
};

/** What the look has for people, or the sign for them. */
export function PeoplePicture({ kind, size: [width, height], resizeMode }: PeoplePictureProps) {
  if (!kind) return <RolesGlyph kind="group" />;
  return <RolesArt folder="roles-surfaces" kind={kind} width={width} height={height} resizeMode={resizeMode} />;
}
