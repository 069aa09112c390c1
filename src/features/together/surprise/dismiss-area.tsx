import { createContext, useContext, useEffect, useState } from 'react';
import { View, type ViewProps } from 'react-native';
import { createListeners, type Listeners } from '@/basics/listeners';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';

const Touches = createContext<Listeners<[]> | undefined>(undefined);

type DismissAreaProps = ViewProps & { onInteraction?: () => void };

/**
 * Hears of every touch that begins anywhere in the outermost of these areas: with it a row closes that was swiped open
 * somewhere inside.
 */
export function SurpriseHistoryDismissArea({ onInteraction, ...view }: DismissAreaProps) {
  const outer = useContext(Touches);
  const [own] = useState(() => createListeners());
  const touches = outer ?? own;
  const interact = useSteadyHandler(() => onInteraction?.());
  useEffect(() => touches.add(interact), [touches, interact]);
  if (outer) return <View {...view} />;
  return (
    <Touches.Provider value={own}>
      <View
        {...view}
        onTouchStart={() => own.notify()}
        // A mouse sends no touch.
        onPointerDown={({ nativeEvent }) => {
          if (nativeEvent.pointerType === 'mouse') own.notify();
        }}
      />
    </Touches.Provider>
  );
}
