/*
 * Draws a brown ground with a dark slanted sheet and a turned grid on it.
 */
import { Path, Rect, Svg } from 'react-native-svg';

/**
 * From -154 to 572 in steps of 22, beyond the view box on both sides, so the turned grid leaves no
 * bare corners.
 */
const lines = Array.from({ length: 34 }, (_, place) => 22 * place - 154);
/**
 * Each number gives one upright and one level line.
 */
const grid = lines.map(at => `M${at} -140V810M-120 ${at}H580`).join('');

export function CuttingMat() {
  // `slice` fills the box and cuts off what is too much, keeping the top middle.
  return (
    <Svg width="100%" height="100%" viewBox="0 0 400 640" preserveAspectRatio="xMidYMin slice">
      <Rect x={-400} width={1200} height={1600} fill="#926037" />
      <Path d="M-125 92L344 -52L518 537L36 688Z" fill="#243e54" />
      <Path d={grid} transform="rotate(-14 178 100)" stroke="#c7a578" strokeWidth={1} opacity={0.5} />
    </Svg>
  );
}
