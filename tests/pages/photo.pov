// A lake between hills in the evening.
#version 3.7;
global_settings { assumed_gamma 1.0 }

camera { location <0, 3.2, -14> look_at <0.5, 3.6, 10> right x * image_width / image_height angle 62 }
light_source { <-60, 45, 20> rgb <1.5, 1.25, 0.95> }
light_source { <30, 60, -80> rgb <0.35, 0.42, 0.55> shadowless }

sky_sphere {
    pigment { gradient y color_map { [0 rgb <0.98, 0.80, 0.58>] [0.25 rgb <0.55, 0.68, 0.86>] [0.8 rgb <0.16, 0.30, 0.60>] } }
    pigment {
        bozo turbulence 0.7 octaves 7 omega 0.55 scale <0.45, 0.10, 0.45>
        color_map { [0.45 rgbt 1] [0.75 rgbt <1, 0.93, 0.86, 0.25>] [1 rgbt <0.72, 0.68, 0.72, 0.15>] }
    }
}

#macro Hills(Seed, Height, Scale, Place, Low, High)
    height_field {
        function 600, 600 {
            pigment { wrinkles turbulence 0.35 octaves 8 scale 0.28 translate Seed color_map { [0 rgb 0] [1 rgb 1] } }
        }
        smooth
        translate <-0.5, -0.34, 0>
        scale <Scale, Height, 40>
        pigment { bozo turbulence 0.8 scale <1.4, 0.7, 1.4> color_map { [0.3 rgb Low] [0.7 rgb High] } }
        normal { granite 0.5 scale 0.8 }
        translate Place
    }
#end
Hills(3.1, 24, 150, <10, 0, 62>, <0.26, 0.30, 0.42>, <0.48, 0.46, 0.52>)
Hills(7.7, 13, 90, <-24, 0, 26>, <0.07, 0.16, 0.05>, <0.34, 0.30, 0.10>)

plane { y, 0 // the lake
    pigment { rgb <0.02, 0.06, 0.09> }
    normal { bumps 0.14 scale <1.1, 1, 0.28> }
    finish { reflection { 0.25, 0.9 fresnel } conserve_energy specular 0.5 roughness 0.01 }
    interior { ior 1.33 }
}

union { // a boat and its mast
    difference {
        sphere { 0, 1 scale <2.3, 0.75, 0.8> }
        box { <-3, 0.12, -2>, <3, 2, 2> }
        pigment { rgb <0.55, 0.07, 0.05> }
    }
    cylinder { <0.2, 0, 0>, <0.2, 4.4, 0>, 0.05 pigment { rgb <0.30, 0.18, 0.09> } }
    triangle { <0.3, 0.6, 0>, <0.3, 4.2, 0>, <2.1, 0.7, 0.5> pigment { rgb <0.95, 0.92, 0.85> } finish { ambient 0.15 } }
    triangle { <0.1, 0.6, 0>, <0.1, 3.6, 0>, <-1.6, 0.6, 0.4> pigment { rgb <0.88, 0.84, 0.76> } finish { ambient 0.15 } }
    rotate y * 20
    translate <3.4, 0.1, 1.5>
}
