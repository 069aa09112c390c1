/*
 * Lays out the top of a page from boxes that the look gives in screen coordinates. Pictures are
 * placed absolutely, while plan, title and detail stay in the normal flow, with paddings and
 * margins worked out from the differences between their tops. A title that needs more height than
 * planned therefore pushes the detail down instead of covering it. The title is drawn in wood, in
 * stacked words or as a plain line or field, tried in that order.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useActivityHeading } from '../../frame/activity-host';
import type { RoleScene } from '../../frame/looks/activity-look';
import type { HeadingTextBox } from '../../frame/looks/role-dress';
import { type HeadingInput, HeadingLine, StackedTitle, WoodenTitle } from './heading-lines';
import { rolesPrintRun } from './letterpress';
import { RolesArt } from './pictures';
import { frameOf, useRolesLook } from './roles-look';

type RolesHeadingProps = {
  scene: RoleScene;
  title: string;
  detail?: string;
  /** What the head of the screen calls the page, other than `title`. */
  navTitle?: string;
  titleInput?: HeadingInput | undefined;
  detailInput?: HeadingInput | undefined;
  /** In place of the detail. */
  detailNode?: ReactNode;
  /** In the upper right corner. */
  action?: ReactNode;
  /** When and where the event is, in looks that have room for it above the title. */
  plan?: ReactNode;
};

/** The upper end of a page: its picture, and on it what the page is called. */
export function RolesHeading(props: RolesHeadingProps) {
  const { title, detail, navTitle = title, titleInput, detailInput, detailNode, action } = props;
  // This gets the scene as it came in, `info` included; the layout and pictures below use the
  // mapped one, which is `review` for `info`.
  useActivityHeading(props.scene, navTitle);
  const scene = frameOf(props.scene);
  const look = useRolesLook();
  const { px, page, titles, layout } = look;
  const heading = look.headings[scene];
  const { end, title: titleBox, detail: detailBox, isCentred = false, lines, ink, object } = heading;
  // Boxes count from the top of the screen, but this view begins at the body, so `start` is
  // subtracted from each top that is used on its own.
  const start = layout.refBodyStart;
  const plan = props.plan ? heading.plan : undefined;
  // An input rules out wood, and `rolesPrintRun` gives nothing if a letter has no glyph; both
  // cases fall through to the other forms.
  const run = titles.setting === 'wooden' && titleBox && !titleInput && rolesPrintRun(title, scene, titleBox);
  const isStacked = titles.setting === 'words' && lines !== undefined && lines > 1;
  const textTop = (titleBox ?? detailBox)?.[1] ?? end;
  // The height planned for the title, from which the gap to the detail follows. A size of 53 on
  // one line gives 59.36; with tops at 78 and 151, the gap is 73 - 59.36 = 13.64.
  const titleHeight = run ? run.height : titleBox ? titleBox[3] * 1.12 * (lines ?? 1) : 0;
  // Keeps 3 units free at the right edge: on a reference width of 390, a box at 17 that is 379
  // wide is cut to 370.
  const placeOf = ([left, , width]: HeadingTextBox) => ({
    marginLeft: px(left),
    width: px(Math.min(width, layout.refWidth - left - 3)),
  });
  const line = { look, isCentred, ink };
  // The negative margin cancels the page's side inset, so pictures reach the edges. With `end`
  // 292, `start` 60 and a first text at 78, the view is at least 232 high and has a top padding of
  // 18.
  const whole = {
    marginHorizontal: -px(page.inset),
    minHeight: px(Math.max(0, end - start)),
    paddingTop: px(Math.max(0, (plan?.top ?? textTop) - start)),
  };
  // Both pictures come before the texts, as later siblings are painted on top.
  return (
    <View style={whole}>
      {object && (
        <RolesArt
          folder="roles-surfaces"
          kind={object.picture}
          width={object.size[0]}
          height={object.size[1]}
          style={[styles.placed, { left: px(object.left), top: px(object.top - start) }]}
        />
      )}
      {!page.isClear && (
        <RolesArt
          folder="roles-surfaces"
          kind={`heading-${scene}`}
          height={end - start}
          resizeMode="stretch"
          style={[styles.placed, styles.upper]}
        />
      )}
      {plan && <View style={{ minHeight: px(plan.height), paddingHorizontal: px(20) }}>{props.plan}</View>}
      {titleBox && (
        <View
          style={[
            placeOf(titleBox),
            { minHeight: px(titleHeight) },
            plan && { marginTop: px(Math.max(0, textTop - plan.top - plan.height)) },
          ]}
        >
          {run ? (
            <WoodenTitle text={title} scene={scene} run={run} px={px} />
          ) : isStacked ? (
            <StackedTitle text={title} box={titleBox} lines={lines} {...line} />
          ) : (
            <HeadingLine
              isTitle
              isOneLine={!!titleInput || lines === 1}
              text={title}
              input={titleInput}
              box={titleBox}
              {...line}
            />
          )}
        </View>
      )}
      {detailBox && (detail || detailInput || detailNode) && (
        <View style={[placeOf(detailBox), { marginTop: px(Math.max(0, detailBox[1] - textTop - titleHeight)) }]}>
          {detailNode ?? <HeadingLine text={detail ?? ''} input={detailInput} box={detailBox} {...line} />}
        </View>
      )}
      {action && (
        <View style={[styles.action, { top: px(Math.max(0, textTop - start - 3)), right: px(11) }]}>{action}</View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  placed: { position: 'absolute' },
  upper: { top: 0, left: 0 },
  action: { position: 'absolute', maxWidth: '49%' },
});
