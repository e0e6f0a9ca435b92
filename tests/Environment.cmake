# CTest runs this file before the tests. They expect English texts and unscaled windows, and must not use the user's own
# settings and trash.
foreach(name GDK_SCALE LANGUAGE QT_FONT_DPI QT_SCALE_FACTOR QT_SCREEN_SCALE_FACTORS XDG_CONFIG_HOME XDG_DATA_HOME)
  unset(ENV{${name}})
endforeach()
