/*
 * Turns a look's description of a page into elements: the look decides order and grouping, and the
 * caller supplies the content by part name. An entry is a single part, a group on some surface, or
 * a part kept for the end of the screen. `RolesParts` skips that last kind, so the caller has to
 * ask `partAtEnd` for it and draw it elsewhere.
 */
import { Fragment, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { PartsTogether, RolePage } from '../../frame/looks/role-dress';
import { RolesCard } from './cards';
import { RolesArt } from './pictures';
import { useRolesLook } from './roles-look';

type RolesPartsProps<Part extends string> = {
  page: RolePage<Part>;
  /**
   * `NoInfer` makes `page` alone decide the part names, so a missing or misspelt key here is a
   * type error.
   */
  parts: { readonly [part in NoInfer<Part>]: ReactNode };
  /** The name of what a part lies on. */
  ids?: { readonly [part in NoInfer<Part>]?: string };
};

/** The parts of a page, where the look has them. */
export function RolesParts<Part extends string>({ page, parts, ids }: RolesPartsProps<Part>) {
  const draw = (part: Part | 'space') => (
    <Fragment key={part}>{part === 'space' ? <View style={styles.space} /> : parts[part as Part]}</Fragment>
  );
  return page.map(entry => {
    // Strings must be handled first, because `in` throws on a string.
    if (typeof entry === 'string') return draw(entry);
    if ('atEnd' in entry) return null;
    // A bare array is short for a group on a tile: `['a', 'b']` is treated as `{ on: 'tile',
    // parts: ['a', 'b'] }`.
    const { parts: together, ...surface }: PartsTogether<Part> = 'on' in entry ? entry : { on: 'tile', parts: entry };
    // A group has one id, that of its first part with an entry in `ids`.
    const id = together.map(part => ids?.[part as Part]).find(Boolean);
    return (
      <Together key={together.join()} id={id} {...surface}>
        {together.map(draw)}
      </Together>
    );
  });
}

/** Which part stays at the end of the screen. */
export function partAtEnd<Part extends string>(page: RolePage<Part>): Part | undefined {
  for (const entry of page) if (typeof entry === 'object' && 'atEnd' in entry) return entry.atEnd;
  return undefined;
}

/** Whether the page itself has it, and not only its heading. */
export const hasPart = <Part extends string>(page: RolePage<Part>, wanted: NoInfer<Part>): boolean =>
  page.some(entry => {
    // A part kept for the end of the screen counts as absent, in line with what `RolesParts`
    // draws.
    if (typeof entry === 'string') return entry === wanted;
    return 'on' in entry ? entry.parts.includes(wanted) : !('atEnd' in entry) && entry.includes(wanted);
  });

type TogetherProps = Omit<PartsTogether<string>, 'parts'> & { id: string | undefined; children: ReactNode };

function Together({ on, isRow, corner, id, children }: TogetherProps) {
  const { px } = useRolesLook();
  if (on === 'page') {
    return (
      <View testID={id} style={styles.together}>
        {children}
      </View>
    );
  }
  if (on !== 'whole') {
    return (
      <RolesCard id={id} kind={on} style={isRow && styles.row}>
        {children}
      </RolesCard>
    );
  }
  // A `whole` surface grows to fill the page. Its corner picture is placed absolutely and takes no
  // room, so an empty view of `corner.space` keeps the content above it.
  const space = { gap: px(10), paddingTop: px(22), paddingHorizontal: px(24), paddingBottom: px(19) };
  return (
    <RolesCard id={id} kind="panel" style={[styles.space, space]}>
      {children}
      {corner && (
        <>
          <View style={{ height: px(corner.space) }} />
          <RolesArt
            folder="roles-surfaces"
            kind={corner.picture}
            width={corner.size[0]}
            height={corner.size[1]}
            style={[styles.placed, { [corner.side]: -px(4), bottom: -px(3) }]}
          />
        </>
      )}
    </RolesCard>
  );
}

const styles = StyleSheet.create({
  space: { flexGrow: 1 },
  together: { gap: 8 },
  row: { flexDirection: 'row', alignItems: 'center' },
  placed: { position: 'absolute' },
});
