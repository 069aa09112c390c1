import { createContext, useContext, useEffect, useState } from 'react';
import { View, type ViewProps } from 'react-native';
import { createListeners, type Listeners } from '@/basics/listeners';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

const Touches = createContext<Listeners<[]> | undefined>(undefined);

type DismissAreaProps = ViewProps & { onInteraction?: () => void };

/**
 * Hears of every touch that begins anywhere in the outermost of these areas: with it a row closes that was swiped open
 * somewhere inside.
 */
export function SurpriseHistoryDismissArea({ onInteraction, ...view }: DismissAreaProps) {
  const outer = useContext(Touches);
  const [inner] = useState(() => createListeners());
  const hear = useSteadyHandler(() => onInteraction?.());
  useEffect(() => outer?.add(hear), [outer, hear]);
  if (outer) return <View {...view} />;
  const tell = () => {
    hear();
    inner.notify();
  };
  return (
    <Touches.Provider value={inner}>
      <View
        {...view}
        onTouchStart={tell}
        // A mouse sends no touch.
        onPointerDown={({ nativeEvent }) => {
          if (nativeEvent.pointerType === 'mouse') tell();
        }}
      />
    </Touches.Provider>
  );
}
